/** The texts beside the page's own: each is written and read by itself, and guarded by its hash. */
import { isAgentId, normalizeAgent } from './agents.ts'
import {
  checkList, checkPartId, checkRecord, checkText, checkTime, checkWord, conflict, fail, isGiven, present, readIds,
  type Fields,
} from './fields.ts'
import { checkOutsideResources } from './outside.ts'
import { estimateTokens, sectionHash, stampOf, utf8Length } from './text.ts'
import { tabFormats, type ArtifactDocument, type ArtifactTab, type PartChange, type TabFormat } from './types.ts'

/**
 * Holds for a whole tab and for a single text to append. Two texts within the limit can therefore
 * exceed it together, which shows only when the tabs are normalised.
 */
const LONGEST_CONTENT = 2_097_152

/** `scriptHosts` are those of the page, checked already. */
export function normalizeTabBlock(
  input: Fields,
  scriptHosts: readonly string[],
): Pick<ArtifactDocument, 'body_tab' | 'tabs'> {
  // The check of markup is handed in, so that the rules for tabs need no knowledge of script
  // hosts. The title goes along to name the tab in the message.
  const tabs = normalizeTabs(input.tabs, (markup, title) =>
    checkOutsideResources(markup, scriptHosts, `Fanen «${title}»`))
  return present({ body_tab: checkText(input.body_tab, 'body_tab', 60).trim(), tabs })
}

/**
 * Each tab is built anew from the fields read here, so any other field is dropped. A hash that
 * comes with the tab is not read either: it is calculated from the checked values, which also
 * corrects the one an append leaves behind.
 */
export function normalizeTabs(value: unknown, checkMarkup: (markup: string, title: string) => void): ArtifactTab[] {
  const ids = new Set<string>()
  return checkList(value, 20, 'tabs: maksimalt 20 faner.').map((entry, index) => {
    const field = `tabs[${index}]`
    const given = checkRecord(entry, 'Ugyldig fane.')
    const id = checkTabId(given.id, `${field}.id`)
    if (ids.has(id)) {
      fail(`tabs: «${id}» finnes to ganger. Fane-ID-er må være unike — de er adressen et skriv peker på.`)
    }
    ids.add(id)
    const format = checkWord(given.format, `${field}.format`, tabFormats, 'markdown')
    const title = checkText(given.title, `${field}.title`, 60, true).trim()
    const content = checkText(given.content, `${field}.content`, LONGEST_CONTENT, true)
    // Only html and svg are handed to the check; markdown goes past it.
    if (format !== 'markdown') checkMarkup(content, title)
    const summary = checkText(given.summary, `${field}.summary`, 1000).trim()
    const updatedAt = checkTime(given.updated_at, `${field}.updated_at`)
    const updatedBy = checkText(given.updated_by, `${field}.updated_by`, 80).trim()
    if (updatedBy && !isAgentId(updatedBy)) fail(`${field}.updated_by: forventet en agent-ID.`)
    return {
      id,
      title,
      format,
      ...present({ summary }),
      content,
      ...present({ updated_at: updatedAt, updated_by: updatedBy }),
      hash: tabHash({ format, title, summary, content }),
    }
  })
}

/**
 * Both normalising and tab operations take their ids through here, so an operation can't set,
 * append to or remove `doc` or `changes` as if it were a tab.
 */
function checkTabId(value: unknown, field: string): string {
  const id = checkPartId(value, field)
  if (id === 'doc' || id === 'changes') {
    fail(`${field}: «${id}» er reservert for sidens egen fane. Velg en annen ID.`)
  }
  return id
}

/**
 * Id, writer and time stay out, so writing the same text again keeps the hash, while a new title
 * or summary moves it. A missing summary counts as an empty one. The order of the four and the
 * line break between them are part of the result: another order would make the hashes that readers
 * hold useless.
 */
export const tabHash = ({ format, title, summary = '', content }: Omit<ArtifactTab, 'id' | 'hash'>): string =>
  sectionHash([format, title, summary, content].join('\n'))

/** The label of the page's own tab. */
export function bodyTabTitle({ body_tab: label, format, kind }: ArtifactDocument): string {
  // A label of the page's own wins over the format. Markdown and html have no word here, so for
  // them `kind` decides.
  if (label) return label
  switch (format) {
    case 'plan':
      return 'Plan'
    case 'table':
      return 'Tabell'
    case 'code':
      return 'Kode'
    case 'svg':
      return 'Diagram'
    default:
      return kind === 'design' ? 'Design' : 'Dokument'
  }
}

export type TabOperation = {
  op?: 'set' | 'append' | 'remove'
  id: string
  /** Refuses the operation when somebody has changed the tab since it was read. */
  expected_hash?: string
  title?: string
  format?: TabFormat
  summary?: string
  content?: string
}

/**
 * Changes tabs and stamps them with their writer. What an operation brings is checked when the document is normalised,
 * which is left to the caller.
 */
export function applyTabOperations(
  document: ArtifactDocument | null,
  operations: readonly TabOperation[],
  { agent, at = new Date() }: { agent?: unknown; at?: Date } = {},
): { document: ArtifactDocument; changed: PartChange[] } {
  if (!document) fail('Ingen artifact å endre.')
  if (!Array.isArray(operations) || operations.length < 1 || operations.length > 40) {
    fail('tab_operations: oppgi mellom 1 og 40 operasjoner.')
  }
  // One time and one writer for the whole batch. Without an agent `updated_by` is undefined, and
  // as the stamp is spread last, it also displaces the name of the former writer.
  const stamp = {
    updated_at: at.toISOString(),
    updated_by: isGiven(agent) ? normalizeAgent(agent).id : undefined,
  }
  // The operations work on this map, so one that fails halfway leaves the given document as it
  // was. A map keeps its order: a changed tab stays in place, a new one goes last, and one that is
  // removed and then set again moves to the end.
  const tabs = new Map((document.tabs ?? []).map(tab => [tab.id, tab]))
  // Their old hash says nothing about what stands there now.
  const rewritten = new Set<string>()
  const changed = operations.map((value, index): PartChange => {
    const field = `tab_operations[${index}]`
    const operation = checkRecord(value, `Ugyldig ${field}.`)
    const op = checkWord(operation.op, `${field}.op`, ['set', 'append', 'remove'], 'set')
    const id = checkTabId(operation.id, `${field}.id`)
    const tab = tabs.get(id)
    // Later operations see what earlier ones did. An append keeps the hash that was read, so two
    // appends with the same `expected_hash` both pass; after a `set` of that id any expected hash
    // is refused. So is one for a tab that isn't there.
    if (isGiven(operation.expected_hash) && (operation.expected_hash !== tab?.hash || rewritten.has(id))) {
      throw tabConflict(tab, id)
    }
    if (op === 'set') {
      // What the operation leaves out is taken from the tab, so a new title alone keeps the
      // content. An empty text counts as given and doesn't bring the old one back.
      const next = {
        id,
        title: operation.title ?? tab?.title,
        format: isGiven(operation.format) ? operation.format : (tab?.format ?? 'markdown'),
        ...present({ summary: operation.summary ?? tab?.summary }),
        content: operation.content ?? tab?.content,
        ...stamp,
      } as ArtifactTab
      if (!tab && !(next.title && next.content)) fail(`${field}: en ny fane trenger title og content.`)
      // Calculated from values that aren't checked or trimmed yet, so it holds only until the
      // document is normalised.
      tabs.set(id, { ...next, hash: tabHash(next) })
      rewritten.add(id)
      return { id, op: tab ? 'set' : 'add' }
    }
    if (op === 'remove') {
      if (!tabs.delete(id)) fail(`${field}: fanen «${id}» finnes ikke.`)
      return { id, op }
    }
    if (!tab) fail(`${field}: kan ikke legge til i «${id}», som ikke finnes. Bruk op=set for en ny fane.`)
    const text = checkText(operation.content, `${field}.content`, LONGEST_CONTENT, true)
    // The hash is still that of the text before the append. Normalising calculates the new one, so
    // the document must go through it before anybody reads this tab's hash.
    tabs.set(id, { ...tab, content: appendToTab(tab, text), ...stamp })
    return { id, op }
  })
  return { document: { ...document, tabs: [...tabs.values()] }, changed }
}

/**
 * Takes «- a», «* a», «1. a» and «2) a», indented or not. The space after the mark is required, so
 * «**fet**» is no list item.
 */
const LIST_ITEM = /^\s*(?:[-*+]|\d+[.)])\s/

/** A list goes on, anything else in markdown becomes a paragraph of its own. */
export function appendToTab({ format, content }: Pick<ArtifactTab, 'format' | 'content'>, text: string): string {
  // Blank lines at the end go first. Otherwise they would add to the separator, and the last line
  // could be an empty one that hides a list.
  const before = content.trimEnd()
  if (!before) return text
  // With a single line `lastIndexOf` answers -1, and the slice starts at 0 and takes all of it.
  const lastLine = before.slice(before.lastIndexOf('\n') + 1)
  // «- a» and «- b» are joined by one line break; «- a» and «Slutt» get a blank line between them.
  // Html and svg always get one break.
  const joins = format !== 'markdown' || (LIST_ITEM.test(lastLine) && LIST_ITEM.test(text))
  return `${before}${joins ? '\n' : '\n\n'}${text}`
}

/**
 * Answers the error and leaves the throwing to the caller. The holder it names is the tab's last
 * writer, when there is one on record.
 */
export const tabConflict = (tab: ArtifactTab | undefined, id: string) =>
  conflict(tabConflictText(tab, id), {
    code: 'tab_moved' as const,
    tab: id,
    ...(tab?.updated_by && { holder: { id: tab.updated_by } }),
  })

/** `tab` as it now stands, if it does. */
export function tabConflictText(tab: ArtifactTab | undefined, id: string): string {
  if (!tab) return `Fanen «${id}» finnes ikke lenger — noen fjernet den etter at du leste den.`
  const by = tab.updated_by ? ` av ${tab.updated_by}` : ''
  const at = tab.updated_at ? ` ${stampOf(tab.updated_at)}` : ''
  return `Fanen «${tab.title}» ble endret${by}${at} etter at du leste den. `
    + `Les fanen på nytt (hash ${tab.hash}) før du skriver.`
}

/** What the manifest tells of each tab. */
export const tabSummaries = ({ tabs = [] }: ArtifactDocument) =>
  tabs.map(({ id, title, format, summary, hash, content, updated_at, updated_by }) => ({
    id,
    title,
    format,
    ...present({ summary }),
    hash,
    bytes: utf8Length(content),
    tokens_estimated: estimateTokens(content),
    ...present({ updated_at, updated_by }),
  }))

/** Whole tabs, in the order in which they are asked for. */
export function readTabs(
  document: ArtifactDocument,
  { tab_ids: ids, revision }: { tab_ids?: unknown; revision?: number | null } = {},
) {
  const { tabs = [] } = document
  if (tabs.length === 0) fail('Denne siden har ingen faner. Legg til en med artifacts_patch og tab_operations.')
  const wanted = readIds(ids, tabs, {
    noList: 'tab_ids: forventet en liste med fane-ID-er.',
    empty: 'tab_ids: oppgi minst én fane-ID, eller utelat feltet for alle.',
  })
  // The hash goes out with each tab, since it is what a writer sends back as `expected_hash`.
  return {
    ...present({ revision: revision ?? undefined }),
    tabs: wanted.found.map(({ id, title, format, hash, summary, updated_at, updated_by, content }) => ({
      id,
      title,
      format,
      hash,
      ...present({ summary, updated_at, updated_by }),
      bytes: utf8Length(content),
      content,
    })),
    requested: wanted.requested,
    returned: wanted.found.length,
    ...present({ missing: wanted.missing }),
  }
}
