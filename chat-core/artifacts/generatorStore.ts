import { createStore, type StoreApi } from 'zustand/vanilla'
import { accountId } from '../../common/account.ts'
import { generateArtifactPage, loadArtifactAiMeta, type PageProposal, type PageWriters } from '../api/artifacts.ts'
import { ZeltoHttpError } from '../api/client.ts'
import { onAccountChange, sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { isRecord } from '../values.ts'
import type { ArtifactDocument } from './document/types.ts'
import { drawPage as drawHere } from './drawing.ts'
import { failureText, toldText } from './failures.ts'
import type { ArtifactLibraryFolder } from './library/walk.ts'
import { createPageSaving, type PageSaving, type SavingWorld } from './pageSaving.ts'

/** One proposal of the model. */
export type GenerationRound = Pick<PageProposal, 'engine' | 'corrections'> & {
  /** What was asked for. */
  brief: string
  document: ArtifactDocument
  /** The document as it looks; null when it can't be drawn. */
  page: string | null
}

type GeneratorFields = {
  isOpen: boolean
  /** What is being written: the description of the page, then what to change in the newest proposal. */
  brief: string
  request: string
  recipe: string | null
  engine: string | null
  /** What the server offers; null until it is known. */
  offer: PageWriters | null
  offerError: string | null
  /** Oldest first. */
  rounds: readonly GenerationRound[]
  busy: boolean
  error: string | null
  saving: boolean
  saveError: string | null
}

export type ArtifactGeneratorState = GeneratorFields & {
  open(): void
  /** Keeps the proposals for the next time. */
  close(): void
  loadOffer(): Promise<void>
  /** Has a page made from the description, or the newest proposal changed as requested. */
  generate(): Promise<void>
  /** Goes back to the proposal before; from the first one out of the generator. */
  back(): void
  /** Without a folder into the person's own library. */
  save(folder: ArtifactLibraryFolder | null): Promise<void>
  discard(): void
}
export type ArtifactGeneratorStore = StoreApi<ArtifactGeneratorState>

const nothing: GeneratorFields = {
  isOpen: false,
  brief: '', request: '', recipe: null, engine: null,
  offer: null, offerError: null,
  rounds: [], busy: false, error: null,
  saving: false, saveError: null,
}

/** Pages that a model writes from a description. Nothing of them is stored before the person says so. */
export function createArtifactGeneratorStore(
  chat: ChatStore,
  world: Omit<SavingWorld, 'chat'>,
): ArtifactGeneratorStore {
  const { drawPage = drawHere } = world
  /** By account: one that opens again may have the page already, and gets no second one. */
  const savings = new Map<string, PageSaving>()
  /** Counts what was thrown away, so that an answer to it changes nothing. */
  let discarded = 0

  const store = createStore<ArtifactGeneratorState>()((set, get) => {
    const reset = () => {
      discarded += 1
      savings.clear()
      set(nothing)
    }
    return {
      ...nothing,

      open() {
        set({ isOpen: true })
        const { loadOffer, offer, offerError } = get()
        if (!offer && offerError === null) void loadOffer()
      },
      close: () => set({ isOpen: false }),

      async loadOffer() {
        const { client, company } = chat.getState()
        const before = discarded
        try {
          const offer = await loadArtifactAiMeta(client, company)
          if (before === discarded) set({ offer, offerError: null })
        } catch (error) {
          if (before === discarded) set({ offerError: toldText(error, 'Fant ikke modellene.') })
        }
      },

      async generate() {
        const { brief, busy, engine, recipe, request, rounds } = get()
        const base = rounds.at(-1)
        const asked = base ? request : brief
        if (busy || !asked.trim()) return
        const { client, company } = chat.getState()
        const before = discarded
        set({ busy: true, error: null, saveError: null })
        try {
          const { document: written, ...proposal } = await generateArtifactPage(client, company, {
            brief: asked,
            ...(recipe && !base && { recipe }),
            ...(engine && { engine }),
            ...(base && { existing: base.document }),
          })
          const { document, html } = await drawPage(written)
          if (before !== discarded) return
          const round = { ...proposal, brief: asked, document, page: html }
          set({ rounds: [...rounds, round], busy: false, request: '' })
        } catch (error) {
          if (before === discarded) set({ busy: false, error: generationErrorText(error) })
        }
      },

      back() {
        const { rounds } = get()
        set(rounds.length > 1 ? { rounds: rounds.slice(0, -1), error: null, saveError: null } : { isOpen: false })
      },

      async save(folder) {
        const { busy, rounds, saving: isSaving } = get()
        const round = rounds.at(-1)
        const { session } = chat.getState()
        if (!round || busy || isSaving || !session) return
        const account = accountId(session)
        const saving = savings.get(account) ?? createPageSaving({ ...world, chat })
        savings.set(account, saving)
        const isSameAccount = sameAccount(chat.getState)
        set({ saving: true, saveError: null })
        try {
          const show = await saving.save(round.document, { folder })
          if (!isSameAccount()) return
          reset()
          show()
        } catch (error) {
          if (isSameAccount()) set({ saving: false, saveError: failureText(error, 'Kunne ikke lagre.') })
        }
      },
      discard: reset,
    }
  })
  // The proposals are the person's, whichever account they look at, and go when nobody is signed in any more.
  onAccountChange(chat, () => {
    if (!chat.getState().session) return store.getState().discard()
    store.setState({ isOpen: false, saving: false, saveError: null })
  })
  return store
}

/** What the person reads when no page came. */
function generationErrorText(error: unknown): string {
  const { error: kind, detail } = error instanceof ZeltoHttpError && isRecord(error.body) ? error.body : {}
  const said = typeof detail === 'string' ? detail.trim() : ''
  switch (kind) {
    case 'empty':
      return 'Skriv hva siden skal vise.'
    case 'rejected':
      return 'Bestillingen ble avvist. Skriv den som en beskrivelse av siden du vil ha.'
    case 'no_proposal':
      return said
        ? `Modellen laget ingen side. Den svarte: ${said}`
        : 'Modellen svarte, men leverte ingen side. Prøv en mer konkret bestilling.'
    case 'unavailable':
      return said ? `AI-en er ikke tilgjengelig nå: ${said}` : 'AI-en er ikke tilgjengelig nå.'
  }
  return toldText(error, 'Kunne ikke lage siden.')
}
