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
import type { ArtifactDocument } from './document/types.ts'
import { drawPage as drawHere, type DrawPage } from './drawing.ts'
import { sortArtifactItems } from './items.ts'
import { artifactFileName } from './library/rules.ts'
import type { ArtifactLibraryFolder } from './library/walk.ts'
import { downloadArtifactText } from './opening.ts'
import type { ArtifactsStore, OpenArtifact } from './state.ts'

/** The page that gets a new version, or where a new page goes: without a folder into the person's own library. */
export type PagePlace = { page: OpenArtifact } | { page?: undefined; folder: ArtifactLibraryFolder | null }

/** Answers how to show the page once it is stored. */
export type PageSaving = (document: ArtifactDocument, place: PagePlace) => Promise<() => void>

export type SavingWorld = { artifacts: ArtifactsStore; chat: ChatStore; drawPage?: DrawPage }

type Upload = { document: ArtifactDocument; place: ArtifactLibraryFolder; send: () => Promise<DriveFile> }

/**
 * Make one for each page that somebody writes, and call it for every attempt to save it. Rejects with a text for the
 * person; what others have saved meanwhile is never written over.
 */
export function createPageSaving({ artifacts, chat, drawPage = drawHere }: SavingWorld): PageSaving {
  let key = newUuid()
  /** Nobody knows whether this new page arrived. Sent again just as it was, it can't become a second one. */
  let unanswered: Upload | null = null
  /** The page as we stored it last, when that wasn't all there was to do. */
  let stored: { file: DriveFile; place: ArtifactLibraryFolder | null } | null = null
  /** The text of a new version whose upload got no answer. */
  let unconfirmed: string | null = null

  return async function save(written, place) {
    const { client } = chat.getState()
    const isSameAccount = sameAccount(chat.getState)
    const requireSameAccount = () => {
      if (!isSameAccount()) throw new Error('Kontoen er endret. Åpne artifacten på nytt.')
    }
    const drawn = await drawPage(written)
    requireSameAccount()
    if (drawn.html === null) throw new Error(drawn.problem)
    const { document, html } = drawn
    const file = pageFile(html, document.title)

    async function create(folder: ArtifactLibraryFolder | null): Promise<void> {
      if (!unanswered) {
        const target = await targetOf(folder)
        requireSameAccount()
        const options = { folderId: target.folder.folder_id, title: document.title, key }
        const send = () => uploadDriveFile(client, target.space.space_id, file, options)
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
      const before = arrived ?? known
      const after = await uploadVersion(client, before.file_id, file, { revision: before.revision }).catch(error => {
        if (isUnanswered(error)) unconfirmed = html
        throw error
      })
      // Noted whichever account is open by now: the text waits for its own, and what is written there follows this version.
      unconfirmed = null
      stored = { file: { ...before, ...after }, place: where }
      requireSameAccount()
      if (stored.file.title === document.title) return
      try {
        const renamed = await updateDriveFile(client, after.file_id, { revision: after.revision, title: document.title })
        stored = { file: { ...stored.file, ...renamed }, place: where }
      } catch {
        throw new Error(
          'Innholdet er lagret, men tittelen kunne ikke oppdateres. Åpne siste versjon før du fortsetter.',
        )
      }
    }

    /** Our own version would else be refused as somebody else's, and newer text could never follow it. */
    async function findUnconfirmed(known: DriveFile): Promise<DriveFile | null> {
      if (unconfirmed === null) return null
      const now = await getDriveFile(client, known.file_id)
      const text = await downloadArtifactText(client, known.file_id, { versionId: now.current_version_id })
      return text === unconfirmed ? { ...known, ...now } : null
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

function pageFile(html: string, title: string): PickedFile {
  const type = 'text/html'
  return { blob: new Blob([html], { type }), name: artifactFileName({ title }), type }
}
