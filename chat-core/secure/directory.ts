/**
 * The server's key directory, its log and the stored backup, call by call. Answers are read here with care:
 * the server is the one that secure conversations are protected from.
 */
import { listIn } from '../api/answers.ts'
import type { ApiClient } from '../api/client.ts'
import { isRecord, listOf, recordOf, textOf } from '../values.ts'
import { base64Decode, base64Encode } from './encoding.ts'
import type { PublicPrekey, publicKeysOf } from './identity.ts'
import type { PrekeyBundle } from './sessionStart.ts'

const KEYS = '/api/team-chat/keys'
const UPLOAD_TIMEOUT_MS = 120_000

export type PeerDevice = { deviceId: string; identityKey: string; deviceName: string; platform: string }
export type ListedDevice = PeerDevice & { createdAt: string }

export type LogHead = { tree_size: number; root_hash: string }
export type SignedLogHead = LogHead & { signature?: string }
export type LogEntry = {
  seq: number
  email: string
  device_id: string
  action: string
  identity_key: string
  signing_key: string
  at: string
}
export type LogInclusionProof = LogHead & { index: number; audit_path: string[] }
export type LogConsistencyProof = { from_root: string; proof: string[] }

export type BackupKdf = { alg: string; t: number; m: number; p: number; salt: string }
export type BackupBlob = {
  exists: boolean
  version?: number
  updated_at?: string
  /** The device that stored it. */
  device_id?: string
  kdf?: BackupKdf
  ciphertext?: string
  /** Set on this side when the server couldn't be asked. */
  error?: 'unavailable'
}

/** Answers how many unclaimed one-time prekeys the server holds now, or null when it doesn't say. */
export async function publishDevice(
  client: ApiClient,
  keys: ReturnType<typeof publicKeysOf>,
): Promise<number | null> {
  const { device } = recordOf(await client.post(`${KEYS}/devices`, keys))
  const count = recordOf(device).prekey_count
  return typeof count === 'number' ? count : null
}

/**
 * The devices of a person, or my own. Those without a usable key are left out: nothing can be sent to them.
 * Fails when the answer has no list: one that is taken for empty would withdraw every device.
 */
export async function listDevices(client: ApiClient, email?: string): Promise<ListedDevice[]> {
  const devices = listIn(await client.get(`${KEYS}/devices`, { query: { email } }), 'devices', isRecord)
  return devices.flatMap(({ device_id, identity_key, device_name, platform, created_at }) => {
    const key = base64Decode(textOf(identity_key))
    if (!textOf(device_id) || key.length !== 32) return []
    return [{
      deviceId: textOf(device_id),
      identityKey: base64Encode(key),
      deviceName: textOf(device_name),
      platform: textOf(platform),
      createdAt: textOf(created_at),
    }]
  })
}

export async function revokeDevice(client: ApiClient, deviceId: string): Promise<void> {
  await client.del(`${KEYS}/devices/${encodeURIComponent(deviceId)}`)
}

export async function uploadPrekeys(client: ApiClient, deviceId: string, prekeys: PublicPrekey[]): Promise<void> {
  await client.post(`${KEYS}/devices/${encodeURIComponent(deviceId)}/prekeys`, { one_time_prekeys: prekeys })
}

/** One bundle for each device of the person. Whether a bundle is genuine shows when a session is started with it. */
export async function claimBundles(client: ApiClient, email: string): Promise<PrekeyBundle[]> {
  const { bundles } = recordOf(await client.post(`${KEYS}/claim`, { email }))
  return listOf(bundles).map(bundle => {
    const { device_id, identity_key, signing_key, signed_prekey, one_time_prekey } = recordOf(bundle)
    return {
      device_id: textOf(device_id),
      identity_key: base64Encode(base64Decode(textOf(identity_key))),
      signing_key: textOf(signing_key),
      signed_prekey: { ...prekey(signed_prekey), signature: textOf(recordOf(signed_prekey).signature) },
      ...(one_time_prekey ? { one_time_prekey: prekey(one_time_prekey) } : {}),
    }
  })
}

export async function getLogHead(client: ApiClient): Promise<SignedLogHead> {
  const { tree_size, root_hash, signature } = recordOf(recordOf(await client.get(`${KEYS}/log/head`)).head)
  if (!Number.isSafeInteger(tree_size) || typeof root_hash !== 'string') throw new Error('secure: no log head')
  return { tree_size: tree_size as number, root_hash, ...(typeof signature === 'string' && { signature }) }
}

export async function getLogEntries(client: ApiClient, after = 0, limit = 200): Promise<LogEntry[]> {
  const { entries } = recordOf(await client.get(`${KEYS}/log/entries`, { query: { after, limit } }))
  return listOf(entries).map(entry => {
    const { seq, email, device_id, action, identity_key, signing_key, at } = recordOf(entry)
    return {
      seq: number(seq),
      email: textOf(email),
      device_id: textOf(device_id),
      action: textOf(action),
      identity_key: textOf(identity_key),
      signing_key: textOf(signing_key),
      at: textOf(at),
    }
  })
}

export async function getLogInclusion(client: ApiClient, seq: number): Promise<LogInclusionProof> {
  const { inclusion } = recordOf(await client.get(`${KEYS}/log/inclusion`, { query: { seq } }))
  const { index, tree_size, audit_path, root_hash } = recordOf(inclusion)
  return {
    index: number(index),
    tree_size: number(tree_size),
    audit_path: listOf(audit_path).map(textOf),
    root_hash: textOf(root_hash),
  }
}

export async function getLogConsistency(client: ApiClient, from: number, to?: number): Promise<LogConsistencyProof> {
  const { consistency } = recordOf(await client.get(`${KEYS}/log/consistency`, { query: { from, to } }))
  const { from_root, proof } = recordOf(consistency)
  return { from_root: textOf(from_root), proof: listOf(proof).map(textOf) }
}

export async function getBackup(client: ApiClient, full = false): Promise<BackupBlob> {
  const answer = await client.get(`${KEYS}/backup`, full ? { query: { full } } : {})
  return readBackup(answer)
}

export async function putBackup(
  client: ApiClient,
  backup: { device_id: string; version: number; kdf: BackupKdf; ciphertext: string },
): Promise<BackupBlob> {
  return readBackup(await client.put(`${KEYS}/backup`, backup, { timeoutMs: UPLOAD_TIMEOUT_MS }))
}

function readBackup(answer: unknown): BackupBlob {
  const { exists, version, updated_at, device_id, kdf, ciphertext } = recordOf(recordOf(answer).backup)
  return {
    exists: exists === true,
    ...(typeof version === 'number' && { version }),
    ...(typeof updated_at === 'string' && { updated_at }),
    ...(typeof device_id === 'string' && { device_id }),
    ...(kdf ? { kdf: readKdf(kdf) } : {}),
    ...(typeof ciphertext === 'string' && { ciphertext }),
  }
}

function readKdf(kdf: unknown): BackupKdf {
  const { alg, t, m, p, salt } = recordOf(kdf)
  return { alg: textOf(alg), t: number(t), m: number(m), p: number(p), salt: textOf(salt) }
}

const prekey = (value: unknown): PublicPrekey => ({ id: number(recordOf(value).id), key: textOf(recordOf(value).key) })

/** -1 fits none of the places where the server has to give a number. */
const number = (value: unknown): number => (Number.isSafeInteger(value) ? (value as number) : -1)
