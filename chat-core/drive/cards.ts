import { createStore, type StoreApi } from 'zustand/vanilla'
import { ZeltoHttpError } from '../api/client.ts'
import { getDriveFile } from '../api/drive.ts'
import type { DriveFile } from '../api/driveRecords.ts'
import { onAccountChange, sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { systemClock, type Clock } from '../clock.ts'

export type DriveCard = {
  status: 'loading' | 'ready' | 'unavailable' | 'error'
  file: DriveFile | null
  message: string | null
  /** When the last answer came; 0 before the first. */
  at: number
}

/** Documents that are drawn as cards in messages. */
export type DriveCardState = {
  cards: Readonly<Record<string, DriveCard>>
  /** Asks again after a minute, after a failure, and when forced. */
  load(fileId: string | null | undefined, options?: { force?: boolean }): Promise<void>
}
export type DriveCardStore = StoreApi<DriveCardState>

export const documentUnavailableText = 'Dokument utilgjengelig'
const FRESH_MS = 60_000

export function createDriveCardStore(chat: ChatStore, { clock = systemClock }: { clock?: Clock } = {}): DriveCardStore {
  const store = createStore<DriveCardState>()((set, get) => {
    const put = (fileId: string, card: DriveCard) => set(({ cards }) => ({ cards: { ...cards, [fileId]: card } }))
    return {
      cards: {},
      async load(fileId, { force = false } = {}) {
        if (!fileId) return
        const known = get().cards[fileId]
        const isFresh = known && known.status !== 'error' && clock.now() - known.at < FRESH_MS
        if (known?.status === 'loading' || (isFresh && !force)) return
        const isCurrent = sameAccount(chat.getState)
        put(fileId, { file: null, message: null, at: 0, ...known, status: 'loading' })
        const card = await getDriveFile(chat.getState().client, fileId).then(
          file => ({ status: 'ready', file, message: null }) as const,
          failedCard,
        )
        if (isCurrent()) put(fileId, { ...card, at: clock.now() })
      },
    }
  })
  onAccountChange(chat, () => store.setState({ cards: {} }))
  return store
}

function failedCard(error: unknown): Omit<DriveCard, 'at'> {
  const status = error instanceof ZeltoHttpError ? error.status : 0
  if (status === 404 || status === 403) return { status: 'unavailable', file: null, message: documentUnavailableText }
  const message = status === 401 ? 'Logg inn på nytt for å se dokumentet.' : 'Kunne ikke hente dokumentet.'
  return { status: 'error', file: null, message }
}
