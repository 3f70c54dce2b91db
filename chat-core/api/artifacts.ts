/** The server calls of artifact pages that aren't calls for files: screens on the wall, and live numbers. */
import { isRecord, recordOf } from '../values.ts'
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
  client.post('/api/commerce-analytics/owner/binding', { client: company, binding }, { asReceived: true })

/** A kind of page that can be asked for. */
export type PageRecipe = { id: string; label: string }

/** A model that writes pages. */
export type PageEngine = {
  id: string
  label?: string
  description?: string
  available?: boolean
  /** Why it isn't available. */
  reason?: string
}

export type PageWriters = { recipes: PageRecipe[]; engines: PageEngine[]; defaultEngine: string; briefChars: number }

/** Until the server says how long a description may be. */
export const USUAL_BRIEF_CHARS = 4000

const hasId = (value: unknown): value is PageRecipe & PageEngine => isRecord(value) && typeof value.id === 'string' && value.id !== ''

export async function loadArtifactAiMeta(client: ApiClient, company: string): Promise<PageWriters> {
  const answer = await client.get('/backend/api/zelto-artifacts/meta/ai', { query: { client: company } })
  const { recipes, engines, default_engine: usual, limits } = recordOf(answer)
  const longest = isRecord(limits) ? Number(limits.brief_chars) : 0
  return {
    recipes: Array.isArray(recipes) ? recipes.filter(hasId) : [],
    engines: Array.isArray(engines) ? engines.filter(hasId) : [],
    defaultEngine: typeof usual === 'string' ? usual : '',
    briefChars: longest > 0 ? longest : USUAL_BRIEF_CHARS,
  }
}

export type PageOrder = {
  brief: string
  recipe?: string
  engine?: string
  /** The document that is to be changed. */
  existing?: object
}

/** `document` is as the model wrote it: nobody has checked it. */
export type PageProposal = { document: unknown; engine: { id?: string; model?: string }; corrections: unknown[] }

/** A rich page takes a model one to three minutes. */
const WRITING_TIMEOUT_MS = 180_000

export async function generateArtifactPage(client: ApiClient, company: string, order: PageOrder): Promise<PageProposal> {
  const answer = await client.post('/backend/api/zelto-artifacts/ai/generate', order, {
    query: { client: company },
    timeoutMs: WRITING_TIMEOUT_MS,
    asReceived: true,
  })
  const proposal = isRecord(answer) && isRecord(answer.proposal) ? answer.proposal : {}
  if (!proposal.document) throw new Error('Modellen leverte ingen side.')
  return {
    document: proposal.document,
    engine: isRecord(proposal.engine) ? proposal.engine : {},
    corrections: Array.isArray(proposal.corrections) ? proposal.corrections : [],
  }
}
