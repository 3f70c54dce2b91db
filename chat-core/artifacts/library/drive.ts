/** The library's calls to the workspace's files, through whatever asks for it: the page's client, or a cookie jar. */
import { fillNames, type DriveFolder, type DriveListing, type DriveSpace, type DriveTree, type DriveVersion } from '../../api/driveRecords.ts'
import { isRecord, withoutNulls } from '../../values.ts'
import { fail } from '../document/fields.ts'
import { menuModules } from '../document/products.ts'
import { readPageText } from '../pageText.ts'
import { checkDriveId, hasName, isArtifactsFolder, type SearchHit } from './rules.ts'
import { allPages, hasStatus, wholeTree, type LibrarySource, type RootedSource } from './walk.ts'

/** A `fetch` that knows whose files are meant. `path` begins with `/api/`. */
export type LibraryRequest = (
  path: string,
  init: { method: string; headers: Record<string, string>; body?: string | FormData; signal?: AbortSignal },
) => Promise<Response>

export type Call = { method?: string; body?: unknown; headers?: Record<string, string> }

export type LibraryDrive = ReturnType<typeof createLibraryDrive>

const ROOMS_AT_ONCE = 4

export function createLibraryDrive({ request, company, warn }: {
  request: LibraryRequest
  company: string
  warn: (text: string) => void
}) {
  /** `body` goes as JSON, a form as it is. Failures carry the server's `status`. */
  async function driveJson<Answer = Record<string, unknown>>(
    path: string,
    { method = 'GET', body, headers }: Call = {},
  ): Promise<Answer> {
    const isForm = body instanceof FormData
    const answer = await request(`/api/drive${withCompany(path)}`, {
      method,
      headers: isForm ? { ...headers } : { 'Content-Type': 'application/json', ...headers },
      body: isForm || body === undefined ? body : JSON.stringify(body),
    })
    if (answer.ok) return withoutNulls(await answer.json()) as Answer
    answer.body?.cancel().catch(() => undefined)
    throw failure(answer.status, answer.status === 409
      ? 'Artifacten er endret av noen andre. Åpne siste versjon før du lagrer.'
      : `Zelto Drive svarte ${answer.status}.`)
  }

  const withCompany = (path: string) =>
    !company || /[?&]company=/.test(path) ? path : `${path}${path.includes('?') ? '&' : '?'}${queryOf({ company })}`

  const librarySpaces = async () =>
    recordsIn<DriveSpace>(await driveJson(`/spaces?${queryOf({ company })}`), 'spaces')

  const listFolderEntries = (spaceId: string, folderId?: string): Promise<DriveListing> =>
    allPages(async cursor => listingOf(await driveJson(
      `/spaces/${checkDriveId(spaceId)}/files?${queryOf({ limit: 200, trashed: 0, folder_id: folderId, cursor })}`,
    )))

  /** `limit` 1 is enough for the folders alone, which come with the first page. */
  const treePage = async (spaceId: string, folderId: string, limit: number, cursor?: string | null): Promise<DriveTree> => {
    const path = `/spaces/${checkDriveId(spaceId)}/folders/${checkDriveId(folderId)}/tree`
    const answer = await driveJson(`${path}?${queryOf({ limit, cursor })}`)
    return { ...listingOf(answer), truncated: answer.truncated === true }
  }

  const fetchFolderTree = (spaceId: string, folderId: string): Promise<DriveTree> =>
    wholeTree(cursor => treePage(spaceId, folderId, 1000, cursor))

  const findLibraryFolder = async (spaceId: string): Promise<DriveFolder | null> =>
    (await listFolderEntries(spaceId)).folders.find(isArtifactsFolder) ?? null

  /** Null for a room that refuses. */
  async function probe(space: DriveSpace): Promise<LibrarySource | null> {
    try {
      return { space, folder: await findLibraryFolder(space.space_id) }
    } catch (error) {
      skip(space, error)
      return null
    }
  }

  /** A room that this person may not look into is left out; any other failure stands. */
  function skip({ name, space_id: id }: DriveSpace, error: unknown): void {
    if (!hasStatus(error, 403, 404)) throw error
    const { status } = error as { status: number }
    warn(`zelto-artifacts: hopper over rommet «${name || id}» (${id}) — Zelto Drive svarte ${status}.`)
  }

  return {
    driveJson,
    request,
    librarySpaces,
    listFolderEntries,
    fetchFolderTree,
    fetchFolders: (spaceId: string, folderId: string) => treePage(spaceId, folderId, 1),
    findLibraryFolder,
    probe,
    skip,

    async sources(): Promise<LibrarySource[]> {
      const spaces = await librarySpaces()
      const found: (LibrarySource | null)[] = []
      for (let at = 0; at < spaces.length; at += ROOMS_AT_ONCE) {
        found.push(...(await Promise.all(spaces.slice(at, at + ROOMS_AT_ONCE).map(probe))))
      }
      return found.filter(source => source !== null)
    },

    async modules() {
      const answer = await request(`/api/menu?${queryOf({ company })}`, { method: 'GET', headers: {} })
      if (!answer.ok) throw failure(answer.status, `Kunne ikke hente Zelto-modulene (${answer.status}).`)
      return menuModules(await answer.json())
    },

    /** Finds the folder in this place, or makes it; somebody else may be doing the same. */
    async ensureFolder(spaceId: string, parentId: string | undefined, name: string): Promise<DriveFolder> {
      const find = async () =>
        (await listFolderEntries(spaceId, parentId)).folders.find(folder => hasName(folder, name))
      const known = await find()
      if (known) return known
      try {
        const body = { name, parent_folder_id: parentId }
        const { folder } = await driveJson<{ folder?: DriveFolder }>(`/spaces/${checkDriveId(spaceId)}/folders`, { method: 'POST', body })
        return folder ?? fail('Zelto Drive svarte uten mappen.')
      } catch (error) {
        const made = hasStatus(error, 409) ? await find() : undefined
        if (!made) throw error
        return made
      }
    },

    async versions(fileId: string) {
      return driveJson<{ versions?: DriveVersion[] }>(`/files/${checkDriveId(fileId)}/versions`)
    },

    async downloadPage(fileId: string, versionId?: string | null): Promise<string> {
      const query = queryOf({ download: 1, version_id: versionId && checkDriveId(versionId) })
      const path = withCompany(`/files/${checkDriveId(fileId)}/content?${query}`)
      const answer = await request(`/api/drive${path}`, { method: 'GET', headers: {} })
      if (!answer.ok) throw failure(answer.status, `Kunne ikke hente artifacten (${answer.status}).`)
      if (!answer.body) fail('Artifacten mangler innhold.')
      return readPageText(answer, 'Artifacten er for stor.')
    },

    async searchFiles(q: string, limit: number, spaceId?: string): Promise<SearchHit[]> {
      return recordsIn(await driveJson(`/search?${queryOf({ q, limit, space_id: spaceId, company })}`), 'files')
    },
  }
}

/** A library's top, for what only works with one. */
export const isRooted = (source: LibrarySource | null | undefined): source is RootedSource => Boolean(source?.folder)

const failure = (status: number, message: string) => Object.assign(new Error(message), { status })

function listingOf(answer: Record<string, unknown>): DriveListing {
  const { next_cursor: cursor } = answer
  return {
    folders: recordsIn(answer, 'folders'),
    files: recordsIn(answer, 'files'),
    next_cursor: typeof cursor === 'string' && cursor ? cursor : null,
  }
}

function recordsIn<Row extends object>(answer: unknown, name: string): Row[] {
  const rows = isRecord(answer) ? answer[name] : null
  return Array.isArray(rows) ? fillNames(name, rows.filter(isRecord) as Row[]) : []
}

function queryOf(values: Readonly<Record<string, string | number | null | undefined>>): string {
  const given = Object.entries(values).filter(([, value]) => value !== undefined && value !== null && value !== '')
  return new URLSearchParams(given.map(([name, value]) => [name, String(value)])).toString()
}
