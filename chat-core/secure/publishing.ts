import type { ApiClient } from '../api/client.ts'
import type { Account } from './account.ts'
import { listDevices, publishDevice, uploadPrekeys } from './directory.ts'
import { addOneTimePrekeys, publicKeysOf } from './identity.ts'

const FEW_PREKEYS = 5

/** Tells the key directory of this device, and gives it more one-time prekeys when few are left. */
export async function publishKeys({ ring, clock, file, stay }: Account, client: ApiClient): Promise<void> {
  const { identity } = ring
  const left = await stay(publishDevice(client, publicKeysOf(identity)))
  identity.publishedAt = new Date(clock.now()).toISOString()
  if ((left ?? identity.oneTimePrekeys.size) >= FEW_PREKEYS) return stay(file.save())

  const prekeys = addOneTimePrekeys(identity)
  // Saved first: a session that is started with a lost prekey can never be read.
  await stay(file.save())
  // The keys are held in any case, and the next publish hands them out.
  await uploadPrekeys(client, identity.deviceId, prekeys).catch(() => {})
}

/** `withdrawn`: the directory names others of my devices without this one. `lost`: it names none at all. */
type Standing = 'listed' | 'withdrawn' | 'lost'

/** How this device stands in the directory. Fails when the call does. */
export async function findStanding({ ring, stay }: Account, client: ApiClient): Promise<Standing> {
  const mine = await stay(listDevices(client))
  if (mine.length === 0) return 'lost'
  return mine.some(device => device.deviceId === ring.identity.deviceId) ? 'listed' : 'withdrawn'
}
