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

/**
 * Whether this device was published once and has been taken out of secure conversations since: the directory names
 * others of mine without it. An empty list tells of a directory that has lost them all. Fails when the call does.
 */
export async function wasWithdrawn({ ring, stay }: Account, client: ApiClient): Promise<boolean> {
  const { deviceId, publishedAt } = ring.identity
  if (!publishedAt) return false
  const mine = await stay(listDevices(client))
  return mine.length > 0 && !mine.some(device => device.deviceId === deviceId)
}
