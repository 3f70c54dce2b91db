import type { StoreApi } from 'zustand/vanilla'
import type { ArtifactLibraryFolder, LibraryItem, RootedSource } from './library/walk.ts'
import { defaultViewPreferences, type ArtifactsViewPreferences } from './viewPreferences.ts'

/** `sharedDirectly`: it lies outside the listed rooms, and its place isn't known. */
export type OpenArtifact = LibraryItem & { sharedDirectly?: true }

export type ArtifactsFields = {
  /** The rooms that have a library. */
  sources: readonly RootedSource[]
  folders: readonly ArtifactLibraryFolder[]
  /** Every page, newest first. */
  items: readonly LibraryItem[]
  preferences: ArtifactsViewPreferences
  loading: boolean
  /** It is known whether there is a list of the last time. Until then, nothing is worth showing. */
  hasLookedBack: boolean
  /** A list has been shown, or has failed to come. */
  loaded: boolean
  /** The list is that of the last time. */
  cached: boolean
  /** Why the last refresh failed. */
  error: string | null
  /** The folder whose pages are listed, and where new ones go. */
  folderId: string | null
  /** The page whose share dialog is open. */
  sharing: OpenArtifact | null

  /** Set while a page is open, also when it can't be shown. */
  activeId: string | null
  active: OpenArtifact | null
  html: string | null
  loadingHtml: boolean
  htmlError: string | null
  /** The page is read again, and stays on the screen meanwhile. */
  renewing: boolean
  /** What the person should know about the page that is shown. */
  htmlNotice: string | null
}

export type ArtifactsState = ArtifactsFields & {
  setPreferences(change: Partial<ArtifactsViewPreferences>): void
  togglePin(fileId: string): void
  /** Reads every library anew. Only the newest refresh counts. */
  refresh(): Promise<void>
  /** Reads these pages alone, or every library when the list doesn't know where they lie. */
  refreshPages(fileIds: readonly string[]): Promise<void>
  /** Opens a page of the list. */
  open(fileId: string): Promise<void>
  /** Opens any page that the person may read. */
  openShared(fileId: string): Promise<void>
  /** Reads the page anew that is open. */
  reopen(item: OpenArtifact): Promise<void>
  /** Answers the open page as it is now. Null: `htmlError` says why not, or something else is open by then. */
  renew(): Promise<{ page: OpenArtifact; html: string } | null>
  /**
   * Looks what others have made of the page that is shown again. A newer one takes its place while `isUnread` says that
   * nobody reads it yet; after that, the person is told.
   */
  lookAgain(isUnread: () => boolean): Promise<void>
  close(): void
  selectFolder(folderId: string | null): void
  /** Opens the share dialog of a page; null closes it. */
  share(item: OpenArtifact | null): void
  /** Answers the person's own library, made when it is missing; null when that can't be. */
  ensureFolder(): Promise<RootedSource | null>
}
export type ArtifactsStore = StoreApi<ArtifactsState>

export const closedArtifact = {
  activeId: null, active: null, html: null, loadingHtml: false, htmlError: null, renewing: false, htmlNotice: null,
} satisfies Partial<ArtifactsFields>

export const emptyArtifacts: ArtifactsFields = {
  sources: [],
  folders: [],
  items: [],
  preferences: defaultViewPreferences,
  loading: false,
  hasLookedBack: false,
  loaded: false,
  cached: false,
  error: null,
  folderId: null,
  sharing: null,
  ...closedArtifact,
}

/** Null also when the folder is gone by now. */
export const selectedFolder = ({ folderId, folders }: Pick<ArtifactsFields, 'folderId' | 'folders'>): ArtifactLibraryFolder | null =>
  (folderId && folders.find(({ folder }) => folder.folder_id === folderId)) || null

type Listed = Pick<ArtifactsFields, 'error' | 'loaded' | 'sources'>

/** The person's own room has no library yet. */
export const needsArtifactsFolder = ({ error, loaded, sources }: Listed): boolean =>
  loaded && !error && !sources.some(({ space }) => space.kind === 'personal')

/** A failure stands above the list, or in its place when there is none. */
export const libraryErrorPlacement = ({ error, sources }: Pick<Listed, 'error' | 'sources'>) =>
  sources.length > 0 ? { header: error, empty: null } : { header: null, empty: error }
