/*
 * Walks five devices of three people through random sending, late and lost delivery, repeats and
 * restarts in one secure conversation. Envelopes skip the workspace's message list: `post` puts
 * each into every device's `coming` queue, `deliver` moves some on to `come`, and `read` compares
 * each opened body with the text kept in `said`. Meanwhile `usedKeys` catches an envelope key that
 * turns up twice. One seeded generator makes all the walk's choices.
 */
import { expect, test } from 'vitest'
import { createWorkspace } from '../../workspace-server/workspace.ts'
import type { Message } from '../api/types.ts'
import { INGRID, JONAS } from '../chat/testing/client.ts'
import { fastClock, seededRandom } from '../chat/testing/clock.ts'
import type { SecureEnvelope } from './envelope.ts'
import { memoryKeyStorage } from './keyFile.ts'
import { openDevice, rowOf, secureConversation, type Device } from './testing/device.ts'

/** `ZELTO_WALK=20000 npx vitest run --project unit chat-core/secure/walk` walks further; `ZELTO_SEED` repeats a walk. */
const SENDS = Number(process.env.ZELTO_WALK ?? 2000)
/**
 * Without `ZELTO_SEED` the clock picks it; the test title shows it, so a failed walk can be
 * repeated.
 */
const SEED = Number(process.env.ZELTO_SEED ?? Date.now() % 1_000_000)

const HANNE = 'hanne.dahl@solbakken.example'

test(`whatever is lost, late, repeated or restarted, messages open and no key is used twice (seed ${SEED})`, async () => {
  const random = seededRandom(SEED)
  const chance = (share: number) => random() < share
  const pick = <T>(list: T[]) => list[Math.floor(random() * list.length)]!
  const workspace = createWorkspace()
  const clock = fastClock()

  /** A device with what is on its way to it, what has come, and a storage that dies with the page. */
  const places = await Promise.all(
    [INGRID, INGRID, JONAS, JONAS, HANNE].map(async me => {
      const disk = memoryKeyStorage()
      const start = () => {
        let alive = true
        const save = async (account: string, text: string) => {
          await new Promise(setImmediate)
          // A save caught by the kill neither writes nor settles, so whatever awaits it in the
          // dead page never goes on.
          if (!alive) return new Promise<void>(() => {})
          await disk.save(account, text)
        }
        return openDevice(workspace, me, { storage: { ...disk, save }, clock }).then(device => ({
          device,
          kill: () => void (alive = false),
        }))
      }
      return { start, page: await start(), coming: [] as Message[], come: [] as Message[] }
    }),
  )
  type Place = (typeof places)[number]
  const first = places[0]!.page.device
  const ref = await secureConversation(first, JONAS, HANNE)
  const row = await rowOf(first.client, ref)

  const said = new Map<number, string>()
  const usedKeys = new Set<string>()
  const post = (device: Device, ciphertext: SecureEnvelope, text: string) => {
    for (const entry of ciphertext.keys) {
      if (!('header' in entry)) continue
      // A device restarted from an older state would count `n` again under the same `dh`, and its
      // next envelope would fail here.
      const key = `${entry.to} ${entry.header.dh} ${entry.header.n}`
      expect(usedKeys.has(key)).toBe(false)
      usedKeys.add(key)
    }
    const message_seq = said.size + 1
    said.set(message_seq, text)
    for (const place of places) {
      const sender_email = device.me
      place.coming.push({ message_seq, conversation_id: ref, sender_email, created_at: '', body: '', ciphertext })
    }
  }
  const read = (place: Place, messages: Message[]) => {
    for (const message of place.page.device.secure().decryptMessages(ref, messages)) {
      expect([message.message_seq, message.body]).toEqual([message.message_seq, said.get(message.message_seq)])
    }
  }
  const deliver = (place: Place, share: number) => {
    const now = place.coming.filter(() => chance(share))
    // What didn't come now stays for a later call, except one in a hundred that is lost. With a
    // share of 0.9, about 100 of 1000 wait and one of those vanishes.
    place.coming = place.coming.filter(message => !now.includes(message) && !chance(0.01))
    if (chance(0.3)) now.sort(() => random() - 0.5)
    read(place, now)
    if (now.length > 0 && chance(0.1)) read(place, [pick(now)])
    place.come.push(...now)
  }

  while (said.size < SENDS) {
    const place = pick(places)
    const { device, kill } = place.page
    if (chance(0.5)) deliver(place, 0.9)
    for (let burst = Math.ceil(random() * 12); burst > 0; burst--) {
      const text = `${said.size + 1} fra ${device.me}`
      post(device, (await device.secure().encryptForConversation(device.client, row, text)).ciphertext, text)
    }
    if (chance(0.1)) {
      // The page dies, at times while it is writing or encrypting, and what wasn't saved is gone.
      if (chance(0.5)) deliver(place, 0.5)
      if (chance(0.5)) void device.secure().encryptForConversation(device.client, row, 'aldri sendt')
      if (chance(0.5)) await new Promise(setImmediate)
      // Before the new start, or a late save of the old page could overwrite what the new one
      // writes.
      kill()
      place.page = await place.start()
      // Everything read before has to open again from what reached the disk.
      read(place, place.come)
    }
  }
  // A share of 1 takes whatever is still queued, so nothing more is lost.
  for (const place of places) deliver(place, 1)
  workspace.close()
}, 10 * SENDS + 300_000)
