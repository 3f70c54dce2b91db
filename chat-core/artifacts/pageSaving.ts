/** Storing what a person has written, and showing it. */
import { getDriveFile, updateDriveFile, uploadDriveFile, uploadVersion } from '../api/drive.ts'
import { isUnanswered, ZeltoHttpError } from '../api/client.ts'
import type { DriveFile } from '../api/driveRecords.ts'
import type { PickedFile } from '../api/types.ts'
import { sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { hasPermission } from '../drive/spaces.ts'
import { newUuid } from '../uuid.ts'
import { sameValue } from '../values.ts'
import { mergeEdits } from './document/merge.ts'
import type { ArtifactDocument } from './document/types.ts'
import { drawPage as drawHere, type DrawPage } from './drawing.ts'
import { sortArtifactItems } from './items.ts'
import { artifactFileName } from './library/rules.ts'
import type { ArtifactLibraryFolder } from './library/walk.ts'
import { downloadArtifactText } from './opening.ts'
import { editableDocument } from './page/page.ts'
import type { ArtifactsStore, OpenArtifact } from './state.ts'

/**
 * The page that gets a new version, with the document that the writing began with, or where a new page goes: without a
 * folder into the person's own library.
 */
export type PagePlace = { page: OpenArtifact; begun?: ArtifactDocument } | { page?: undefined; folder: ArtifactLibraryFolder | null }

/** Answers how to show the page once it is stored. */
export type PageSaving = (document: ArtifactDocument, place: PagePlace) => Promise<() => void>

export type SavingWorld = { artifacts: ArtifactsStore; chat: ChatStore; drawPage?: DrawPage }

/** What the page holds by now, and the person's own text that went into it. */
type Basis = { page: ArtifactDocument; own: ArtifactDocument }

type Upload = { document: ArtifactDocument; place: ArtifactLibraryFolder; send: () => Promise<DriveFile> }

const SAME_WORDS = 'Noen andre har endret det samme i mellomtiden. Kopier det du har skrevet, før du forkaster det.'

/** Agents may save several times a second. */
const MOST_ATTEMPTS = 4

/**
 * Make one for each page that somebody writes, and call it for every attempt to save it. Rejects with a text for the
 * person. What others have saved meanwhile is never written over: it stays beside what the person has changed, and where
 * both have changed the same words the attempt is refused.
 */
export function createPageSaving({ artifacts, chat, drawPage = drawHere }: SavingWorld): PageSaving {
  let key = newUuid()
  /** Nobody knows whether this new page arrived. Sent again just as it was, it can't become a second one. */
  let unanswered: Upload | null = null
  /** The page as we stored it last, when that wasn't all there was to do. */
  let stored: { file: DriveFile; place: ArtifactLibraryFolder | null } | null = null
  /** A new version whose upload got no answer. */
  let unconfirmed: { html: string; basis: Basis | null } | null = null
  let basis: Basis | null = null

  return async function save(written, place) {
    const { client } = chat.getState()
    const isSameAccount = sameAccount(chat.getState)
    const requireSameAccount = () => {
      if (!isSameAccount()) throw new Error('Kontoen er endret. Åpne artifacten på nytt.')
    }
    const draw = async (text: ArtifactDocument) => {
      const drawn = await drawPage(text)
      requireSameAccount()
      if (drawn.html === null) throw new Error(drawn.problem)
      return drawn
    }
    const own = await draw(written)
    const { document } = own
    if (place.page && place.begun) basis ??= { page: place.begun, own: place.begun }

    async function create(folder: ArtifactLibraryFolder | null): Promise<void> {
      if (!unanswered) {
        const target = await targetOf(folder)
        requireSameAccount()
        const options = { folderId: target.folder.folder_id, title: document.title, key }
        const send = () => uploadDriveFile(client, target.space.space_id, pageFile(own), options)
        unanswered = { document, place: target, send }
      }
      const { document: sent, place: where, send } = unanswered
      try {
        stored = { file: await send(), place: where }
      } catch (error) {
        if (!(error instanceof ZeltoHttpError && error.isTransient)) {
          unanswered = null
          // Should the first attempt have arrived after all, its text would be answered in place of a newer one.
          if (sent !== document) key = newUuid()
        }
        throw error
      }
      requireSameAccount()
      if (!sameValue(sent, document)) await addVersion(stored.file, where)
    }

    async function addVersion(known: DriveFile, where: ArtifactLibraryFolder | null): Promise<void> {
      if (!hasPermission(known, 'write')) throw new Error('Du kan ikke redigere denne artifacten.')
      const arrived = await findUnconfirmed(known)
      requireSameAccount()
      if (arrived) stored = { file: arrived, place: where }
      const { file, title } = await upload(arrived ?? known)
      // Noted whichever account is open by now: the text waits for its own, and what is written there follows this version.
      stored = { file, place: where }
      requireSameAccount()
      if (file.title === title) return
      try {
        const renamed = await updateDriveFile(client, file.file_id, { revision: file.revision, title })
        stored = { file: { ...file, ...renamed }, place: where }
      } catch {
        throw new Error(
          'Innholdet er lagret, men tittelen kunne ikke oppdateres. Åpne siste versjon før du fortsetter.',
        )
      }
    }

    /** Stores the next version after the one that is known, or after whatever others have saved by then. */
    async function upload(known: DriveFile): Promise<{ file: DriveFile; title: string }> {
      let before = known
      for (let attempt = 1; ; attempt += 1) {
        const text = nextText()
        const drawn = text === document ? own : await draw(text)
        const next = basis && { page: drawn.document, own: document }
        try {
          const after = await uploadVersion(client, before.file_id, pageFile(drawn), { revision: before.revision })
          unconfirmed = null
          basis = next
          return { file: { ...before, ...after }, title: drawn.document.title }
        } catch (error) {
          if (isUnanswered(error)) unconfirmed = { html: drawn.html, basis: next }
          const isOutdated = error instanceof ZeltoHttpError && error.status === 409
          if (!isOutdated || !basis || attempt === MOST_ATTEMPTS) throw error
          requireSameAccount()
          const { file, html } = await readPage(before)
          requireSameAccount()
          const page = editableDocument(html)
          if (!page) throw error
          basis = { page: withTitleOf(file, page), own: basis.own }
          before = file
        }
      }
    }

    /** What the person has written, with what others have saved since. */
    function nextText(): ArtifactDocument {
      if (!basis || basis.page === basis.own) return document
      const { own: begun, page } = basis
      // Others may have gone on from a version of ours whose answer got lost. Then it has all that was written by then.
      const lost = unconfirmed?.basis?.own
      const hasArrived = lost && sameValue(mergeEdits(begun, lost, page), page)
      const merged = mergeEdits(hasArrived ? lost : begun, document, page)
      if (merged) return merged
      // The next attempt reads the page again: they may have taken it back.
      basis = { page: begun, own: begun }
      throw new ZeltoHttpError(409, 'others have changed the same words', { error: SAME_WORDS })
    }

    async function readPage(known: DriveFile): Promise<{ file: DriveFile; html: string }> {
      const now = await getDriveFile(client, known.file_id)
      const html = await downloadArtifactText(client, known.file_id, { versionId: now.current_version_id })
      return { file: { ...known, ...now }, html }
    }

    /** Our own version would else be refused as somebody else's, and newer text could never follow it. */
    async function findUnconfirmed(known: DriveFile): Promise<DriveFile | null> {
      if (!unconfirmed) return null
      const { file, html } = await readPage(known)
      if (html !== unconfirmed.html) return null
      basis = unconfirmed.basis
      return file
    }

    async function targetOf(folder: ArtifactLibraryFolder | null): Promise<ArtifactLibraryFolder> {
      if (!folder) {
        const own = await artifacts.getState().ensureFolder()
        if (own) return { ...own, path: [] }
        throw new Error(artifacts.getState().error ?? 'Fant ikke ditt eget rom i Zelto Drive.')
      }
      const known = artifacts.getState().folders.find(one =>
        one.folder.folder_id === folder.folder.folder_id && one.space.space_id === folder.space.space_id)
      if (known && hasPermission(known.space, 'write')) return known
      throw new Error('Mappen er ikke tilgjengelig for skriving.')
    }

    if (stored) await addVersion(stored.file, stored.place)
    else if (place.page) await addVersion(place.page.file, place.page.sharedDirectly ? null : place.page)
    else await create(place.folder)
    requireSameAccount()
    const saved = stored!
    return () => show(artifacts, saved)
  }
}

/** A page that was renamed in Files keeps that name. One that was uploaded there is called as its file, which is no title. */
export const withTitleOf = ({ title }: Pick<DriveFile, 'title'>, document: ArtifactDocument): ArtifactDocument =>
  title && !/\.(htm|html|xhtml)$/i.test(title) ? { ...document, title } : document

/** At once, whatever a new list says and however long it takes. */
function show(artifacts: ArtifactsStore, { file, place }: { file: DriveFile; place: ArtifactLibraryFolder | null }): void {
  const { items, open, openShared, refresh } = artifacts.getState()
  if (place) {
    const others = items.filter(item => item.file.file_id !== file.file_id)
    const { folder, path, space } = place
    artifacts.setState({ items: sortArtifactItems([{ folder, path, space, file }, ...others]) })
  }
  void (place ? open : openShared)(file.file_id)
  void refresh()
}

function pageFile({ document, html }: { document: ArtifactDocument; html: string }): PickedFile {
  const type = 'text/html'
  return { blob: new Blob([html], { type }), name: artifactFileName({ title: document.title }), type }
}
