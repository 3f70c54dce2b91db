/** Stored documents, brought into the page to be shown or saved. */
import { unlessSilent, ZeltoHttpError, type ApiClient } from '../api/client.ts'
import { sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'

/** Whoever gets one calls `release` once, when it isn't shown any more. */
export type LoadedDocument = {
  /** An object address. */
  url: string
  type: string
  /** The file is what its type says, as far as a look at its beginning can tell. */
  isSound: boolean
  release: () => void
}

export type LoadOptions = {
  /** To be saved: any type, and larger ones. */
  download?: boolean
  maxBytes?: number
  /** The person has gone on. */
  signal?: AbortSignal
}

export const MOST_PREVIEWED = 25 * 1_048_576
export const MOST_SAVED = 100 * 1_048_576

const tooLargeToShowText = 'Filen er for stor til å vises i appen.'
export const noPreviewText = 'Denne filtypen kan ennå ikke forhåndsvises i appen.'

export type PreviewKind = 'image' | 'pdf' | 'none'

/** There is more in it than the app can hold at once. */
export class DocumentTooLarge extends Error {
  constructor() {
    super('Filen er for stor til å åpnes i appen.')
  }
}

/** How a file can be shown; `reason` tells the person why it can't. */
export function previewKindFor(type: string | null | undefined, size: number | null | undefined): {
  kind: PreviewKind
  reason: string | null
} {
  if ((size ?? 0) > MOST_PREVIEWED) return { kind: 'none', reason: tooLargeToShowText }
  const plain = plainType(type)
  if (!isPreviewableType(plain)) return { kind: 'none', reason: noPreviewText }
  return { kind: plain === 'application/pdf' ? 'pdf' : 'image', reason: null }
}

/** Drawings in SVG are left out: they can hold scripts. */
export function isPreviewableType(type: string | null | undefined): boolean {
  const plain = plainType(type)
  return plain === 'application/pdf' || (plain.startsWith('image/') && !plain.includes('svg'))
}

/**
 * Fetches a document with the login of the open account. Nothing is answered to another account, or after the signal.
 * Rejects with a text for the person, or with the `ZeltoHttpError` of a server that refused or fell silent.
 */
export async function loadDocumentBlob(
  chat: ChatStore,
  request: (client: ApiClient) => Promise<Response>,
  { download = false, maxBytes = download ? MOST_SAVED : MOST_PREVIEWED, signal }: LoadOptions = {},
): Promise<LoadedDocument> {
  const { client, session } = chat.getState()
  if (!session) throw new Error('Logg inn for å åpne dokumentet')
  const isCurrent = sameAccount(chat.getState)
  const response = await request(client)
  const type = plainType(response.headers.get('content-type'))
  if (!download && !isPreviewableType(type)) {
    cancelResponseBody(response)
    throw new Error(noPreviewText)
  }
  const pieces = await readBodyWithLimit(response, maxBytes, signal)
  if (!isCurrent()) throw new Error('Kontoen er endret')
  if (signal?.aborted) throw new Error('Dokumentet ble lukket')
  const blob = new Blob(pieces, { type: download ? 'application/octet-stream' : type })
  const isSound = blob.type !== 'application/pdf' || looksLikePdf(pieces)
  const url = URL.createObjectURL(blob)
  return { url, type: blob.type, isSound, release: () => URL.revokeObjectURL(url) }
}

/** Never reads past the cap, and always lets the connection go. */
export async function readBodyWithLimit(
  response: Response,
  maxBytes: number,
  signal?: AbortSignal,
): Promise<Uint8Array<ArrayBuffer>[]> {
  if (Number(response.headers.get('content-length')) > maxBytes) {
    cancelResponseBody(response)
    throw new DocumentTooLarge()
  }
  const reader = response.body?.getReader()
  if (!reader) return []
  const letGo = () => void reader.cancel().catch(() => undefined)
  signal?.addEventListener('abort', letGo)
  if (signal?.aborted) letGo()
  const pieces: Uint8Array<ArrayBuffer>[] = []
  let size = 0
  try {
    for (;;) {
      const { done, value } = await unlessSilent(reader.read()).catch((error: unknown) => {
        throw new ZeltoHttpError(0, String(error))
      })
      if (done) return pieces
      size += value.byteLength
      if (size > maxBytes) throw new DocumentTooLarge()
      pieces.push(value)
    }
  } finally {
    signal?.removeEventListener('abort', letGo)
    letGo()
  }
}

function cancelResponseBody(response: Response): void {
  response.body?.cancel().catch(() => undefined)
}

const plainType = (type: string | null | undefined) => (type ?? '').split(';')[0]!.trim().toLowerCase()

/**
 * The engine's viewer shows a page in English for a file that is none, and reports it as loaded. Asking the finished blob
 * instead would wait until all of it has gone to another process.
 */
function looksLikePdf(pieces: readonly Uint8Array[]): boolean {
  let beginning = ''
  for (const piece of pieces) {
    beginning += new TextDecoder('latin1').decode(piece.subarray(0, 1024 - beginning.length))
    if (beginning.length === 1024) break
  }
  return beginning.includes('%PDF-')
}
