/*
 * Builds a new document from an unknown value by copying the fields it knows, so others disappear.
 * The format is settled first, because it decides whether tasks or content are required, whether
 * markup is searched for outside loads, and whether language or table fields are kept. One `now`
 * is handed to tasks, archive and activity, so that the times they fill in agree. A fault throws
 * through `fail`, so a caller gets either a complete document or none. The exported checks for
 * archive, tags, links and bindings also work on their own.
 */
import { normalizeActivity, normalizeAssignment } from './agents.ts'
import { normalizeChangeFeed } from './changes.ts'
import { normalizeContract } from './contract.ts'
import {
  checkList, checkRecord, checkText, checkTime, checkWord, fail, isGiven, isTaskKey, isWebLink, present, type Fields,
} from './fields.ts'
import { checkOutsideResources, normalizeScriptHosts } from './outside.ts'
import { normalizeTable } from './table.ts'
import { normalizeTabBlock } from './tabs.ts'
import { isLarger } from './text.ts'
import {
  archiveReasons, ARTIFACT_SCHEMA, documentStatuses, formats, kinds, liveDataBindings, resourceLinkKinds, taskStatuses,
  type ArchiveBlock, type ArtifactDocument, type ArtifactFormat, type ArtifactKind, type ArtifactTask,
  type DocumentStatus, type LiveDataBinding, type ResourceLink,
} from './types.ts'

/**
 * The one check that every document passes before it is drawn or stored, and after it was read. It fails at the first
 * fault, with a message for the writer. Checking twice changes nothing: same fields, order, hashes and times.
 */
export const normalizeArtifact = (value: unknown, now = new Date()): ArtifactDocument => checkArtifact(value, now).document

/** Answers the document's JSON too, which has to be written anyhow to know its size. */
export function checkArtifact(value: unknown, now: Date): { document: ArtifactDocument; json: string } {
  const input = checkRecord(value, 'Artifact må være et objekt.')
  // A missing schema is accepted, and the answer carries one regardless.
  if (isGiven(input.schema) && input.schema !== ARTIFACT_SCHEMA) fail('Ukjent artifact-format.')
  const { format, kind } = checkFormat(input)
  const tasks = normalizeTasks(input.tasks, now)
  // Tasks on other formats are checked and kept too, but only a plan must have some.
  if (format === 'plan' && tasks.length === 0) fail('En plan trenger minst én oppgave.')
  // This has to come before the search for outside resources, which parses each host as a full
  // origin.
  const scriptHosts = normalizeScriptHosts(input.script_hosts)
  // A plan or table may leave its content empty, since tasks or rows hold what it shows.
  const content = checkText(input.content, 'content', 8_388_608, format !== 'plan' && format !== 'table')
  if (format === 'html' || format === 'svg') checkOutsideResources(content, scriptHosts, 'Siden')
  const taskKey = checkText(input.task_key, 'task_key', 80).trim()
  // An empty key means that none was given; `present` leaves it out below.
  if (taskKey && !isTaskKey(taskKey)) {
    fail('task_key må starte med en bokstav og bestå av bokstaver, tall, _ eller -.')
  }
  const status = isGiven(input.status) ? checkWord(input.status, 'status', documentStatuses) : undefined
  // The order written here is the order in the JSON. Moving a field or a spread changes the stored
  // text of documents that are otherwise the same.
  const document: ArtifactDocument = {
    schema: ARTIFACT_SCHEMA,
    title: checkText(input.title, 'title', 300, true).trim(),
    kind,
    format,
    summary: checkText(input.summary, 'summary', 2000),
    content,
    tasks,
    ...present({
      task_key: taskKey,
      epic: checkText(input.epic, 'epic', 80).trim(),
      owner: checkText(input.owner, 'owner', 200).trim(),
      status,
      archive: normalizeArchive(input, status, now),
      tags: normalizeTags(input.tags),
      resource_links: normalizeResourceLinks(input.resource_links),
      script_hosts: scriptHosts,
      data: dataOf(input.data),
    }),
    ...normalizeContract(input),
    ...normalizeChangeFeed(input),
    ...present({ activity: normalizeActivity(input.activity, now) }),
    ...normalizeTabBlock(input, scriptHosts),
    ...(format === 'code' && present({ language: checkLanguage(input.language) })),
    ...(format === 'table' && normalizeTable(input)),
  }
  const json = JSON.stringify(document)
  // Measured on the finished JSON, so tasks, tabs and escape characters count as well. Content
  // that keeps its own limit can still make the document too large.
  if (isLarger(json, 4_194_304)) fail('Artifacten er for stor. Bruk mindre innhold eller innebygde ressurser.')
  return { document, json }
}

/**
 * Other formats fall back to 'document', and a kind that the writer gives wins over this table.
 */
const usualKind: Readonly<Partial<Record<ArtifactFormat, ArtifactKind>>> = { plan: 'plan', table: 'data' }

function checkFormat(input: Fields): { format: ArtifactFormat; kind: ArtifactKind } {
  // The casts here and on the next line are promises that only the `includes` checks below make
  // good, so nothing may rely on the two values before then.
  const format = (isGiven(input.format) ? input.format : 'html') as ArtifactFormat
  const kind = (isGiven(input.kind) ? input.kind : (usualKind[format] ?? 'document')) as ArtifactKind
  if (!formats.includes(format) || !kinds.includes(kind)) fail('Ukjent artifact-type.')
  return { format, kind }
}

function normalizeTasks(value: unknown, now: Date): ArtifactTask[] {
  // Filled while the list is mapped, so a repeated id fails at its second task. mergeTasks keys
  // its maps by id and would lose one of two tasks that shared it.
  const ids = new Set<string>()
  return checkList(value, 200, 'En plan kan ha maksimalt 200 oppgaver.').map(entry => {
    const task = checkRecord(entry, 'Ugyldig oppgave.')
    const id = checkText(task.id, 'task.id', 80, true)
    // Without the u flag, \w covers only ASCII letters, digits and the underscore, so 'må' is
    // refused.
    if (!/^[\w-]+$/.test(id) || ids.has(id)) {
      fail('Oppgave-ID må være unik og bestå av bokstaver, tall, _ eller -.')
    }
    ids.add(id)
    const status = isGiven(task.status) ? task.status : 'todo'
    if (!taskStatuses.includes(status as ArtifactTask['status'])) fail('Ukjent oppgavestatus.')
    // Unlike the archive time, a missing one stays missing instead of becoming `now`.
    const updatedAt = checkTime(task.updated_at, 'task.updated_at')
    const assignment = normalizeAssignment(task.assignment, now)
    return {
      id,
      title: checkText(task.title, 'task.title', 300, true),
      status: status as ArtifactTask['status'],
      detail: checkText(task.detail, 'task.detail', 4000),
      ...present({ updated_at: updatedAt, assignment }),
    }
  })
}

/** `status` is checked already. */
export function normalizeArchive(
  input: Fields,
  status: DocumentStatus | undefined,
  now = new Date(),
): ArchiveBlock | undefined {
  const given = input.archive
  if (status !== 'archived') {
    // Null counts as absent, but an empty object is refused like any other block.
    if (given === undefined || given === null) return undefined
    fail('archive hører til status «archived». Sett status: archived, eller fjern archive.')
  }
  const archive = checkRecord(given, 'status «archived» trenger archive med en grunn (archive.reason).')
  const reason = checkWord(archive.reason, 'archive.reason', archiveReasons)
  // A time already given is kept, so checking a stored document later does not move the moment it
  // was archived.
  const at = checkTime(archive.at, 'archive.at') || now.toISOString()
  const note = checkText(archive.note, 'archive.note', 500).trim()
  const by = checkText(archive.by, 'archive.by', 200).trim()
  const successor = checkText(archive.superseded_by, 'archive.superseded_by', 80).trim()
  if (successor && !isTaskKey(successor)) {
    fail('archive.superseded_by er en file_id eller en oppgavenøkkel, ikke en lenke.')
  }
  return { reason, at, ...present({ note, by, superseded_by: successor }) }
}

/** In lower case, each once. */
export function normalizeTags(value: unknown): string[] {
  // The length is tested before and after the change of case. Forty times 'İ' passes the first
  // test, doubles in length and fails the second; without that, a tag could be stored and then
  // refused when read again.
  const tags = checkList(value, 12, 'tags: maksimalt 12 merkelapper.').map((entry, index) => {
    const field = `tags[${index}]`
    // Some letters grow when they become small.
    return checkText(checkText(entry, field, 40, true).trim().toLocaleLowerCase('nb'), field, 40, true)
  })
  // Duplicates go after the count, so thirteen equal tags are refused although one would remain.
  return [...new Set(tags)]
}

export function normalizeResourceLinks(value: unknown): ResourceLink[] {
  return checkList(value, 20, 'resource_links: maksimalt 20 lenker.').map(entry => {
    const link = checkRecord(entry, 'Ugyldig resource_link.')
    // An omitted kind becomes 'other', while an unknown one is refused.
    const kind = checkWord(link.kind, 'resource_links.kind', resourceLinkKinds, 'other')
    const url = checkText(link.url, 'resource_links.url', 2000, true).trim()
    if (!isWebLink(url)) fail('resource_links.url må være en http(s)-lenke.')
    // An address that stands in for its label may be longer than labels are.
    const label = link.label === url ? url : checkText(link.label, 'resource_links.label', 200).trim()
    // With no label, a 500-character address becomes its own label. The comparison above lets it
    // through at the next check, where the limit of 200 would stop it.
    return { kind, url, label: label || url }
  })
}

/** Takes the names alone, or the record that documents keep them in. */
export function normalizeBindings(value: unknown): LiveDataBinding[] {
  // Accepting both shapes lets a stored document, which has `{ bindings }`, pass through the same
  // check as a bare list from a writer.
  const names = Array.isArray(value) ? value : (value as { bindings?: unknown } | null | undefined)?.bindings
  const bindings = checkList(names, 8, 'data.bindings: maksimalt 8 navn.').map(entry => {
    const name = checkText(entry, 'data.bindings', 80, true).trim()
    if (!liveDataBindings.includes(name as LiveDataBinding)) {
      fail(`data.bindings: «${name}» finnes ikke. Gyldige navn: ${liveDataBindings.join(', ')}.`)
    }
    return name as LiveDataBinding
  })
  return [...new Set(bindings)]
}

function dataOf(value: unknown): ArtifactDocument['data'] {
  const bindings = normalizeBindings(value)
  // Answers undefined for an empty list, so that `data` is left out altogether and not stored as a
  // record with nothing in it.
  return bindings.length > 0 ? { bindings } : undefined
}

function checkLanguage(value: unknown): string {
  // Lower case comes before the pattern, so 'C++' is stored as 'c++', while 'c sharp' fails on its
  // space.
  const language = checkText(value, 'language', 40).trim().toLowerCase()
  if (language && !/^[a-z\d+#-]+$/.test(language)) {
    fail('language må være et enkelt språknavn, som ts, python eller sql.')
  }
  return language
}
