/** The server calls of artifact pages that aren't calls for files: screens on the wall, and live numbers. */
import { isRecord } from '../values.ts'
import { listIn } from './answers.ts'
import type { ApiClient } from './client.ts'

/** A screen that the person may show pages on. */
export type CastTarget = {
  device_id: string
  name: string
  /** The person's own. */
  personal?: boolean
  showing?: { by?: string; title?: string } | null
}

const isCastTarget = (value: unknown): value is CastTarget =>
  isRecord(value) && typeof value.device_id === 'string' && value.device_id !== ''

export async function listCastTargets(client: ApiClient, company: string, signal?: AbortSignal): Promise<CastTarget[]> {
  const answer = await client.get('/api/tv/cast/targets', { query: { company }, signal })
  return listIn({ devices: [], ...(isRecord(answer) && answer) }, 'devices', isCastTarget)
}

export type CastStart = { device_id: string; device_name?: string; position_available?: boolean }

/** Whatever the screen shows makes way. */
export async function startCast(
  client: ApiClient,
  { deviceId, fileId, versionId, company }: { deviceId: string; fileId: string; versionId: string | null; company: string },
): Promise<CastStart> {
  const body = { device_id: deviceId, file_id: fileId, version_id: versionId ?? '', title: '', company }
  return { device_id: deviceId, ...(await client.post<Partial<CastStart> | null>('/api/tv/cast/start', body)) }
}

/** `position` is the share that has been scrolled, 0 to 1. */
export async function sendCastPosition(
  client: ApiClient,
  deviceId: string,
  { position, tab }: { position: number; tab: string },
): Promise<void> {
  await client.post('/api/tv/cast/position', { device_id: deviceId, position, tab })
}

export async function stopCast(client: ApiClient, deviceId: string): Promise<void> {
  await client.post('/api/tv/cast/stop', { device_id: deviceId })
}

/** The company's figures behind one name, such as "owner.sales". */
export const readOwnerBinding = (client: ApiClient, company: string, binding: string): Promise<unknown> =>
  client.post('/api/commerce-analytics/owner/binding', { client: company, binding })
