/** The feed of code changes that touch a page, and whether the page has been brought up to date with them. */
import { newestFirst } from './agents.ts'
import {
  checkList, checkRecord, checkText, checkTime, checkWord, fail, isGiven, isWebLink, present, type Fields,
} from './fields.ts'
import {
  changeKinds, changeStates, checkStates, documentationMarks, syncModes,
  type ArtifactChange, type ArtifactDocument, type ChangeCommit, type ChangeKind, type ChangeState, type DocSync,
  type DocumentationMark, type SyncMode,
} from './types.ts'

/**
 * A `doc_sync` in mode `record` that names no sections or repos is left out, along with its
 * `updated_at`: `changeSummary` takes that mode anyway once there are changes.
 */
export function normalizeChangeFeed(input: Fields): Pick<ArtifactDocument, 'changes' | 'doc_sync'> {
  const changes = normalizeChanges(input.changes)
  const sync = normalizeDocSync(input.doc_sync)
  const saysSomething = sync && (sync.mode !== 'record' || sync.sections || sync.repos)
  return present({ changes, doc_sync: saysSomething ? sync : undefined })
}

/** Newest first. Four times as many as are kept are taken, so that a writer can hand in a feed that has grown. */
export function normalizeChanges(value: unknown): ArtifactChange[] {
  if (value !== undefined && value !== null && !Array.isArray(value)) fail('changes: forventet en liste.')
  // Ids are compared as normalized, and before the cut to 50, so a double among the oldest entries
  // is refused too and not silently dropped.
  const ids = new Set<string>()
  return checkList(value, 200, 'changes: for mange oppføringer (maks 50).')
    .map(entry => {
      const change = normalizeChange(entry)
      if (ids.has(change.id)) fail(`changes: «${change.id}» finnes to ganger.`)
      ids.add(change.id)
      return change
    })
    .sort(newestFirst)
    .slice(0, 50)
}

/**
 * The state of a change whose writer gives none. As the kind falls back to `pr`, a change with
 * neither becomes an open pull request.
 */
const usualState: Readonly<Record<ChangeKind, ChangeState>> = { pr: 'open', push: 'pushed', release: 'published' }

/**
 * Fills in kind, state, checks, doc and title whatever the input holds, while the other fields are
 * present only when they have something to say. `upsertChange` builds on that difference when it
 * lays a new version over a stored one.
 */
export function normalizeChange(value: unknown): ArtifactChange {
  const change = checkRecord(value, 'changes: ugyldig endring.')
  const id = checkText(change.id, 'changes.id', 120, true).trim()
  if (!/^[A-Za-z0-9][\w./#@+-]*$/.test(id)) fail('changes.id: forventet en stabil id som «zazadud/zelto-web#2142».')
  const kind = checkWord(change.kind, 'changes.kind', changeKinds, 'pr')
  const state = checkWord(change.state, 'changes.state', changeStates, usualState[kind])
  const checks = checkWord(change.checks, 'changes.checks', checkStates, 'none')
  const doc = checkWord(change.doc, 'changes.doc', documentationMarks, 'pending')
  const url = checkLink(change.url, 'changes.url')
  const number = change.number ?? undefined
  // Only a real number will do: the text «7» is refused, and so is 0, since `??` lets nothing but
  // null and undefined count as not given.
  if (number !== undefined && !(Number.isInteger(number) && Number(number) >= 1 && Number(number) <= 10_000_000)) {
    fail('changes.number: forventet et PR-nummer.')
  }
  const sha = checkSha(change.sha, 'changes.sha')
  const documentedSha = checkSha(change.documented_sha, 'changes.documented_sha')
  const commits = normalizeCommits(change.commits)
  const text = (name: 'title' | 'repo' | 'branch' | 'author' | 'doc_note', max: number) =>
    checkText(change[name], `changes.${name}`, max).trim()
  return {
    id,
    kind,
    state,
    checks,
    doc,
    title: text('title', 300),
    ...present({
      url,
      repo: text('repo', 140),
      number: number as number | undefined,
      branch: text('branch', 200),
      author: text('author', 140),
      sha,
      documented_sha: documentedSha,
      commits,
      doc_note: text('doc_note', 1000),
      at: checkTime(change.at, 'changes.at'),
      documented_at: checkTime(change.documented_at, 'changes.documented_at'),
    }),
  }
}

/**
 * Keeps just the first line of each message: «Ny kasse», a blank line and «Mer» become «Ny kasse».
 * Splitting gives at least one line even for an empty text, hence the `!`.
 */
export function normalizeCommits(value: unknown): ChangeCommit[] {
  return checkList(value, 20, 'changes.commits: maksimalt 20 commit-er.').map(entry => {
    const commit = checkRecord(entry, 'changes.commits: ugyldig commit.')
    const sha = checkSha(commit.sha, 'changes.commits.sha', true)
    const url = checkLink(commit.url, 'changes.commits.url')
    const [firstLine] = checkText(commit.message, 'changes.commits.message', 300).split('\n')
    return { sha, message: firstLine!.trim(), ...present({ url }) }
  })
}

/**
 * Lower case makes «ABCDEF0» and «abcdef0» the same commit, which the comparison in `upsertChange`
 * needs. Short shas from seven digits pass, but a short and a full sha of one commit still count
 * as different. An optional one that isn't given comes back as ''.
 */
function checkSha(value: unknown, field: string, required = false): string {
  const sha = checkText(value, field, 40, required).trim().toLowerCase()
  if (sha && !/^[\da-f]{7,40}$/.test(sha)) fail(`${field}: forventet en commit-sha.`)
  return sha
}

function checkLink(value: unknown, field: string): string {
  const url = checkText(value, field, 2000).trim()
  if (url && !isWebLink(url)) fail(`${field}: må være en http(s)-lenke.`)
  return url
}

/**
 * A bare text is short for an object with that mode. Nothing given stays undefined, so that a page
 * without the setting can be told from one that has chosen a mode.
 */
export function normalizeDocSync(value: unknown): DocSync | undefined {
  if (value === undefined || value === null) return undefined
  const sync = typeof value === 'string' ? { mode: value } : checkRecord(value, 'doc_sync: forventet et objekt.')
  const mode = checkWord(sync.mode, 'doc_sync.mode', syncModes, 'record')
  const sections = checkList(sync.sections, 20, 'doc_sync.sections: maksimalt 20 seksjoner.')
  const repos = checkList(sync.repos, 10, 'doc_sync.repos: maksimalt ti repoer.')
  const updatedAt = checkTime(sync.updated_at, 'doc_sync.updated_at')
  return {
    mode,
    ...present({
      sections: sections.map(id => checkText(id, 'doc_sync.sections', 80, true).trim()),
      repos: repos.map(name => checkText(name, 'doc_sync.repos', 140, true).trim()),
      updated_at: updatedAt,
    }),
  }
}

/**
 * Records a change, or what is new about one. Its documentation mark stays only while commit and state are the same;
 * after that the page has to be looked at again.
 */
export function upsertChange(document: ArtifactDocument, value: unknown): ArtifactDocument {
  // Normalized before the search, so that id and sha are compared in the form in which they are
  // stored.
  const change = normalizeChange(value)
  const { changes = [] } = document
  const stored = changes.find(({ id }) => id === change.id)
  // Optional fields that the new version leaves out keep their stored value, but those that
  // `normalizeChange` fills in are overwritten: an update without a title empties it.
  const merged = { ...stored, ...change }
  // Whether a mark was given has to be read from the raw value, because `change.doc` is already
  // `pending` when nobody said anything. The cast holds since `normalizeChange` has refused
  // whatever isn't a record.
  if (stored && !isGiven((value as Fields).doc) && stored.sha === change.sha && stored.state === change.state) {
    const { doc, doc_note, documented_at, documented_sha } = stored
    Object.assign(merged, { doc, ...present({ doc_note, documented_at, documented_sha }) })
  }
  // The stored entry is taken out by identity before the list is normalized, or its id would be
  // found twice. Sorting then puts the change in its place by time, and a full feed loses its last
  // entry.
  return { ...document, changes: normalizeChanges([merged, ...changes.filter(other => other !== stored)]) }
}

/**
 * Finds the change by its exact id and leaves the document it was given as it is; the result is a
 * new one.
 */
export function markDocumented(
  document: ArtifactDocument,
  id: string,
  { status = 'updated', note, at = new Date() }: { status?: DocumentationMark; note?: string; at?: Date } = {},
): ArtifactDocument {
  const doc = checkWord(status, 'doc', documentationMarks)
  const { changes = [] } = document
  const stored = changes.find(change => change.id === id)
  if (!stored) fail(`changes: «${id}» finnes ikke på siden.`)
  // Only `updated` ties the mark to a commit. With another status the sha that was documented
  // earlier stays, as does the old note when no new one is given.
  const marked = {
    ...stored,
    doc,
    ...present({
      doc_note: note,
      documented_at: at.toISOString(),
      documented_sha: doc === 'updated' ? stored.sha : undefined,
    }),
  }
  return { ...document, changes: normalizeChanges(changes.map(change => (change === stored ? marked : change))) }
}

export type ChangeSummary = {
  total: number
  pending: number
  updated: number
  failed: number
  /**
   * Drafts count as open too.
   */
  open: number
  mode: SyncMode
  last_at: string
  last_documented_at: string
  /**
   * False for an empty feed. Otherwise it takes that nothing is pending or failed, so skipped and
   * manual changes don't stand in the way.
   */
  up_to_date: boolean
}

/**
 * Expects the feed newest first, as `normalizeChanges` leaves it, since `last_at` is read from the
 * first entry. The last documentation can belong to any entry, so that one is searched for,
 * comparing the times as text.
 */
export function changeSummary({ changes = [], doc_sync: sync }: ArtifactDocument): ChangeSummary {
  const marked = (mark: DocumentationMark) => changes.filter(({ doc }) => doc === mark).length
  const [pending, failed] = [marked('pending'), marked('failed')]
  return {
    total: changes.length,
    pending,
    updated: marked('updated'),
    failed,
    open: changes.filter(({ state }) => state === 'open' || state === 'draft').length,
    mode: sync?.mode ?? (changes.length > 0 ? 'record' : 'off'),
    last_at: changes[0]?.at ?? '',
    last_documented_at: changes.reduce((last, { documented_at: at = '' }) => (at > last ? at : last), ''),
    up_to_date: changes.length > 0 && pending + failed === 0,
  }
}

/**
 * Failures are told before what is pending: with one of each among three changes, the answer is «1
 * av 3 endringer kunne ikke dokumenteres automatisk.»
 */
export function changeVerdict({ total, pending, failed }: ChangeSummary): string {
  const changes = total === 1 ? 'endring' : 'endringer'
  if (total === 0) return 'Ingen endringer er registrert på denne siden ennå.'
  if (failed > 0) return `${failed} av ${total} ${changes} kunne ikke dokumenteres automatisk.`
  if (pending > 0) return `${pending} av ${total} ${changes} er ikke skrevet inn i dokumentet ennå.`
  if (total === 1) return 'Dokumentet er à jour med den ene registrerte endringen.'
  return `Dokumentet er à jour med alle ${total} registrerte endringer.`
}
