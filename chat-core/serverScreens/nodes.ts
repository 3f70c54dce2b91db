/** Pages that a company's server describes: a tree of nodes, each with a type that says how it is drawn. */
import { isRecord, recordOf, textOf } from '../values.ts'

export type Fields = Readonly<Record<string, unknown>>

export type ServerScreenNode = {
  type: string
  id?: string
  props: Fields
  children: readonly ServerScreenNode[]
  /** Where the figures of the node and all below it come from. Null: from somewhere that we don't ask. */
  dataSource?: DataSource | null
}
/** The server answers a POST to `endpoint` with a record. */
export type DataSource = { endpoint: string; body: Fields }

export type ServerScreenRecord = {
  title: string
  /** For `readNodes`. */
  body: unknown
  /** The same page on the web; '' when the server doesn't say. */
  portalHref: string
}

export function readServerScreen(answer: unknown): ServerScreenRecord {
  const { title, body, portal_href: portalHref }: Fields = recordOf(answer)
  return { title: textOf(title), body, portalHref: textOf(portalHref) }
}

/** No page is so deep. What lies deeper opens on the web, since drawing it could end the window. */
const MOST_LEVELS = 40

export function readNodes(value: unknown, level = 0): ServerScreenNode[] {
  if (!Array.isArray(value)) return []
  return value.filter(isRecord).map(({ type, id, props, children, dataSource }) => ({
    type: level < MOST_LEVELS ? textOf(type) : 'fallback',
    ...(typeof id === 'string' && { id }),
    props: recordOf(props),
    children: level < MOST_LEVELS ? readNodes(children, level + 1) : [],
    ...(dataSource !== undefined && dataSource !== null && { dataSource: readSource(dataSource) }),
  }))
}

function readSource(value: unknown): DataSource | null {
  if (!isRecord(value) || value.kind !== 'summary' || !isOwnPath(value.endpoint)) return null
  return { endpoint: value.endpoint, body: isRecord(value.body) ? value.body : {} }
}

/** A path on the signed-in environment, which it can't leave by climbing or by naming another host. */
const isOwnPath = (value: unknown): value is string =>
  typeof value === 'string' && /^\/(?![/\\])/.test(value) && !/[/\\](?:\.|%2e){1,2}(?:[/\\?#]|$)/i.test(value)

/** The order in which a template shows its parts. */
const templateSlotOrder = ['hero', 'actions', 'tones', 'stream', 'main', 'side']

export function orderBySlot(children: readonly ServerScreenNode[]): ServerScreenNode[] {
  const rank = ({ props: { slot } }: ServerScreenNode) =>
    templateSlotOrder.indexOf(templateSlotOrder.includes(slot as string) ? (slot as string) : 'main')
  return children.toSorted((a, b) => rank(a) - rank(b))
}

export function nodeTitle({ props: { title, panelTitle, label } }: ServerScreenNode): string {
  return textOf(title ?? panelTitle ?? label)
}

export const nodeEmptyText = ({ props }: ServerScreenNode) => textOf(props.emptyText) || 'Ingenting å vise'

/** The value at keys joined by dots; a list's positions are keys too. Undefined where the way ends. */
export function readDataPath(data: unknown, path: unknown): unknown {
  if (typeof path !== 'string' || !path) return undefined
  return path.split('.').reduce<unknown>(
    (value, key) => (typeof value === 'object' && value && Object.hasOwn(value, key) ? (value as Fields)[key] : undefined),
    data,
  )
}

/** The records of the list at a path. */
export function rowsAtPath(data: unknown, path: unknown): Fields[] {
  const value = readDataPath(data, path)
  return Array.isArray(value) ? value.filter(isRecord) : []
}

/** The entries of a list as records, with an empty one for what is none. */
export const recordsOf = (value: unknown): Fields[] =>
  Array.isArray(value) ? value.map(recordOf) : []

/** The web address behind a part that we can't draw; `host` names it when it lies outside the signed-in environment. */
export function webAddress(baseUrl: string, ...candidates: unknown[]): { href: string; host: string } | null {
  const address = candidates.find(candidate => typeof candidate === 'string' && candidate) as string | undefined
  if (!address) return null
  const href = address.startsWith('/') ? baseUrl.replace(/\/+$/, '') + address : address
  const url = URL.canParse(href) ? new URL(href) : null
  const isOutside = url && /^https?:$/.test(url.protocol) && url.origin !== new URL(baseUrl).origin
  return { href, host: isOutside ? url.host : '' }
}
