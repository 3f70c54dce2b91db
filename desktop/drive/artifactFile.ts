/** Artifacts as files in Finder: each page of a room's folder "Artifacts" shows there under its title. */
import { accountId } from '../../common/account.ts'
import type { SavedAccount } from '../../common/records.ts'
import { LINK_SCHEME } from '../../common/settings.ts'
import { domainIdentifier, type Identification } from './fileProvider.ts'

export const ARTIFACT_FILE_EXTENSION = 'zeltoartifact'

/** Says nothing about what the file is: only the system knows that. */
export const isArtifactFilePath = (path: string) => path.toLowerCase().endsWith(`.${ARTIFACT_FILE_EXTENSION}`)

/** The account and the id of a file that lies in a mounted Drive; null for folders, and for accounts that are not here. */
export function resolveOpenedFile(found: Identification | null, accounts: SavedAccount[]) {
  const fileId = /^file:([\w-]{1,128})$/.exec(found?.item ?? '')?.[1]
  const account = accounts.find(one => domainIdentifier(accountId(one)) === found?.domain)
  return fileId && account ? { account, fileId } : null
}

/** The same link as that of an artifact which somebody pasted. */
export function artifactLinkFor(fileId: string, baseUrl: string): string {
  const environment = new URLSearchParams({ environment: new URL(baseUrl).origin })
  return `${LINK_SCHEME}://artifacts/${encodeURIComponent(fileId)}?${environment}`
}
