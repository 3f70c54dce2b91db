import type { StoreApi } from 'zustand/vanilla'
import type { DriveFile, DriveFolder, DriveSpace, DriveVersion } from '../api/driveRecords.ts'
import type { PickedFile } from '../api/types.ts'
import type { ChatStore } from '../chat/state.ts'
import type { NoticeStore } from '../notices/notices.ts'
import type { DriveSortStore } from './sorting.ts'

/** `sent` and `total` are bytes of the file under way; `total` is 0 while nobody knows it. */
export type DriveUploadProgress = { name: string; sent: number; total: number; done: number; count: number }

export type PathEntry = Pick<DriveFolder, 'folder_id' | 'name'>

/** What belongs to the selected room, and goes with it. */
export type SpaceFields = {
  /** From the room's root to the folder shown. */
  path: readonly PathEntry[]
  query: string
  /** The list shows the room's trash. */
  trashed: boolean
  files: readonly DriveFile[]
  folders: readonly DriveFolder[]
  /** Null at the end of the list. */
  cursor: string | null
  /** A first page is on its way. */
  loading: boolean
  loadingMore: boolean
  /** The list has answered since it was emptied. */
  loaded: boolean
  error: string | null

  /** Set while a document is open, also when it can't be shown. */
  activeId: string | null
  active: DriveFile | null
  loadingFile: boolean
  fileError: string | null
  versions: readonly DriveVersion[]
  loadingVersions: boolean
  versionsError: string | null

  /** Why the last change failed. */
  actionError: string | null
}

export type DriveFields = SpaceFields & {
  /** Whether the server has Files; null until a list of rooms has come. */
  supported: boolean | null
  /** The server has Files, but none for this person. */
  refused: boolean
  spaces: readonly DriveSpace[]
  spacesLoaded: boolean
  loadingSpaces: boolean
  spacesError: string | null
  spaceId: string | null
  /** A change runs. One at a time, in all of Files. */
  busy: boolean
  upload: DriveUploadProgress | null
}

export type SpaceActions = {
  /** Asks for the rooms until it is known whether there are any. */
  probe(): Promise<void>
  refreshSpaces(): Promise<void>
  selectSpace(spaceId: string): void
  createSpace(space: Pick<DriveSpace, 'name' | 'kind'>): Promise<DriveSpace | null>
}

export type ListActions = {
  openFolder(folder: PathEntry): void
  /** To the folder at this place of the path; -1 is the room's root. */
  goUp(index: number): void
  /** Call `refresh` when the list shall follow. */
  setQuery(query: string): void
  setTrashed(trashed: boolean): void
  refresh(): Promise<void>
  /** Brings the news of a room into the list, as far down as it is listed. Nobody loses their place. */
  renew(): Promise<void>
  /** Ask for it only while `loading` is false: the newer request wins. */
  loadMore(): Promise<void>
  createFolder(name: string): Promise<boolean>
  /** One after the other into the folder shown. Answers how many arrived. */
  uploadFiles(files: readonly PickedFile[]): Promise<number>
}

export type OpenFileActions = {
  openFile(fileId: string): Promise<void>
  closeFile(): void
  loadVersions(): Promise<void>
  addVersion(file: PickedFile): Promise<boolean>
  rename(title: string): Promise<boolean>
  /** Into the trash, or back. */
  setTrashedState(trashed: boolean): Promise<boolean>
}

/** The rooms, the list of one folder, and one open document. Actions answer false when they failed or were refused. */
export type DriveState = DriveFields & { dismissError(): void } & SpaceActions & ListActions & OpenFileActions
export type DriveStore = StoreApi<DriveState>

/** What the parts of the store work with. */
export type DriveWorld = { chat: ChatStore; drive: DriveStore; driveSort: DriveSortStore; notices: NoticeStore }

export const closedFile = {
  activeId: null,
  active: null,
  loadingFile: false,
  fileError: null,
  versions: [],
  loadingVersions: false,
  versionsError: null,
  actionError: null,
} satisfies Partial<SpaceFields>

export const emptyList = {
  path: [],
  query: '',
  trashed: false,
  files: [],
  folders: [],
  cursor: null,
  loading: false,
  loadingMore: false,
  loaded: false,
  error: null,
} satisfies Partial<SpaceFields>

const emptySpace: SpaceFields = { ...closedFile, ...emptyList }

export const emptyDrive: DriveFields = {
  ...emptySpace,
  supported: null,
  refused: false,
  spaces: [],
  spacesLoaded: false,
  loadingSpaces: false,
  spacesError: null,
  spaceId: null,
  busy: false,
  upload: null,
}

export const selectedSpace = ({ spaces, spaceId }: Pick<DriveFields, 'spaces' | 'spaceId'>): DriveSpace | null =>
  spaces.find(space => space.space_id === spaceId) ?? null

/** The folder shown; null is the room's root. */
export const currentFolderId = ({ path }: Pick<DriveFields, 'path'>): string | null => path.at(-1)?.folder_id ?? null

/** Answers a test for after a wait: does the list still show the same folder? */
export function sameLocation(drive: DriveStore): () => boolean {
  const { spaceId, path } = drive.getState()
  const folderId = currentFolderId({ path })
  return () => drive.getState().spaceId === spaceId && currentFolderId(drive.getState()) === folderId
}

/** A file that isn't listed isn't added. */
export const replaceFile = (files: readonly DriveFile[], file: DriveFile): readonly DriveFile[] =>
  files.some(one => one.file_id === file.file_id) ? files.map(one => (one.file_id === file.file_id ? file : one)) : files

export const withoutFile = (files: readonly DriveFile[], fileId: string): readonly DriveFile[] =>
  files.filter(one => one.file_id !== fileId)
