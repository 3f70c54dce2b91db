/*
 * Runs the attachment links against a test workspace in which Jonas posts pictures and Ingrid
 * reads them. A recorded wire counts the link requests and a clock moved by hand lets links run
 * out, so the tests can tell an answer from the cache from a new request. They cover reuse and
 * expiry, local addresses, and prefetching.
 */
import { expect, test, vi } from 'vitest'
import { parseRef } from '../api/refs.ts'
import { createWire, directWith, INGRID, JONAS, sessionOf } from '../chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createAttachmentLinks } from './links.ts'
import { createMediaPrefsStore } from './mediaPrefs.ts'

const office = withWorkspace()
const MINUTE = 60_000

/** Ingrid's conversation with Jonas gets so many pictures, and she opens it. */
async function openPictures(count: number) {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const ref = directWith(chat, JONAS)
  const { company, id } = parseRef(ref)
  const { files, messages } = office.workspace.core
  const picture = files.store(new Uint8Array(10), 'bilde.png', 'image/png')
  const attachment = { name: 'bilde.png', content_type: 'image/png', size_bytes: 10, file: picture }
  const seqs = Array.from({ length: count }, () =>
    messages.post(JONAS, company, id, { attachments: [attachment] }).message_seq)
  // An object, so that a test can move the time after the clock has been handed over.
  const time = { now: Date.now() }
  const clock = { now: () => time.now, setTimeout, clearTimeout: () => {} }
  const mediaPrefs = createMediaPrefsStore()
  const links = createAttachmentLinks(chat, { mediaPrefs, clock })
  // Each picture is the only attachment of its message, so its index is 0 and one matching call is
  // one link request.
  const asked = () => wire.calls.filter(call => call.endsWith('attachments/0')).length
  return { asked, chat, links, mediaPrefs, ref, seqs, time }
}

test('a link is asked for once, and again when it has run out or failed', async () => {
  const { asked, chat, links, ref, seqs: [seq], time } = await openPictures(1)
  const resolve = () => links.resolveAttachmentUrl(ref, seq!, 0)
  // The second call starts before the first has an answer, and both share one request.
  const [url, same] = await Promise.all([resolve(), resolve()])
  expect([url === same, asked()]).toEqual([true, 1])

  time.now += 11 * MINUTE
  expect(await resolve()).toBe(url)
  // Twelve minutes in all: the link is dropped here although it is signed for fifteen, while at
  // eleven it was still served.
  time.now += MINUTE
  expect(links.cachedAttachmentUrl(ref, seq!, 0)).toBeNull()
  const fresh = await resolve()
  expect(asked()).toBe(2)
  links.forgetAttachmentUrl(ref, seq!, 0, fresh)
  await resolve()
  expect(asked()).toBe(3)

  const late = links.resolveAttachmentUrl(ref, seq!, 0)
  // Forgetting the link makes the next resolve go to the server, so that the account changes while
  // the request is under way.
  links.forgetAttachmentUrl(ref, seq!, 0, await late)
  const afterSwitch = links.resolveAttachmentUrl(ref, seq!, 0)
  void chat.getState().adoptSession(sessionOf(JONAS))
  await expect(afterSwitch).rejects.toThrow('Kontoen er endret')
  // The cache key names the account, so Jonas doesn't find Ingrid's link.
  expect(links.cachedAttachmentUrl(ref, seq!, 0)).toBeNull()
})

test('a file that was sent from here is shown from here, and its memory is given back', async () => {
  const { links, ref } = await openPictures(0)
  const revoked = vi.spyOn(URL, 'revokeObjectURL')
  const local = (seq: number) => `blob:nodedata:${seq}`
  // At most 60 local addresses are kept, so the 61st pushes out and revokes the first.
  for (let seq = 1; seq <= 61; seq += 1) links.rememberLocalAttachmentUrl(ref, seq, 0, local(seq))
  expect(revoked.mock.calls).toEqual([[local(1)]])
  expect(links.cachedAttachmentUrl(ref, 61, 0)).toBe(local(61))
  // `remote` skips the local address, and no signed link was ever fetched for this one.
  expect(links.cachedAttachmentUrl(ref, 61, 0, { remote: true })).toBeNull()
  links.forgetAttachmentUrl(ref, 61, 0, local(61))
  expect(revoked).toHaveBeenLastCalledWith(local(61))
  revoked.mockRestore()
})

test('the newest pictures of a thread are there before anybody scrolls, unless the person saves data', async () => {
  const { asked, chat, links, mediaPrefs, ref, seqs } = await openPictures(30)
  mediaPrefs.getState().setAutoImages(false)
  const warmed: string[] = []
  const stop = links.installImagePrefetch(url => void warmed.push(url))
  await chat.getState().openConversation(ref)
  expect(asked()).toBe(0)

  mediaPrefs.getState().setAutoImages(true)
  // Turning the setting on fetches nothing by itself; prefetching runs when the thread's messages
  // change, which this new message brings about.
  office.write(JONAS, ref, 'Det var alle')
  await chat.getState().refreshThread()
  // Of 30 pictures the newest 24 get links, and the first 6 of those are warmed.
  await eventually(() => expect([asked(), warmed.length]).toEqual([24, 6]))
  expect(warmed).toContain(links.cachedAttachmentUrl(ref, seqs.at(-1)!, 0))
  // Index 29 is the newest, so 6 is the 24th and 5 is the first one left out.
  expect(links.cachedAttachmentUrl(ref, seqs[5]!, 0)).toBeNull()
  stop()
})
