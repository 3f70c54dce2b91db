/** The server calls of the platform's administrators: who is on it, and who may open which page. */
import { isRecord } from '../values.ts'
import { emptyAnswer, listIn } from './answers.ts'
import type { ApiClient } from './client.ts'

export type AdminWindow = 'live' | '24h' | '7d' | '30d'

/** `when` and `since` are texts to show; other times are ISO. */
export type PresentPerson = {
  user: string
  company_no?: number | null
  online?: boolean
  when?: string | null
  last_seen_at?: string | null
  path?: string | null
  company?: string | null
  place?: string | null
  since?: string | null
}
export type AdminLogin = {
  user: string
  company_no?: number | null
  at?: string | null
  when?: string | null
  /** `ok`, or a word for what went wrong. */
  outcome?: string | null
  revoked?: boolean
  company?: string | null
  system?: string | null
  method?: string | null
  device?: string | null
  place?: string | null
}
export type AdminFeedItem = {
  user: string
  at?: string | null
  when?: string | null
  event?: string | null
  path?: string | null
  company?: string | null
}

export type ActivityTotals = Partial<
  Record<'online_now' | 'logins_ok' | 'logins_failed' | 'page_views' | 'users', number>
>
export type ActivitySummary = {
  /** False: the server has no place yet in which it keeps activity. */
  schema_ready: boolean
  totals: ActivityTotals
  active_now: readonly PresentPerson[]
  logins: readonly AdminLogin[]
  feed: readonly AdminFeedItem[]
}

export type UserActivityItem = {
  occurred_at?: string | null
  path?: string | null
  event_type?: string | null
  dwell_ms?: number | null
  company_no?: number | null
}
export type UserActivityLog = {
  ok?: boolean
  schema_ready?: boolean
  /** There is more than was asked for. */
  truncated?: boolean
  summary?: {
    page_views?: number
    sessions?: number
    distinct_paths?: number
    companies?: number
    last_seen_at?: string | null
    first_seen_at?: string | null
  } | null
  items: readonly UserActivityItem[]
}

export type AdminUser = {
  email: string
  display_name?: string | null
  active?: boolean
  isSuperAdmin?: boolean
  isCompanyAdmin?: boolean
  companyRole?: string | null
  role?: string | null
}

export type PageCatalogEntry = {
  /** Its path, by which rules name it. */
  href: string
  section?: string | null
  sectionLabelKey?: string | null
  adminOnly?: boolean
  hidden?: boolean
}

export type PageEffect = 'allow' | 'deny'
type Rules = Readonly<Record<string, PageEffect>>

/** What holds for one person in one company. */
export type PageRules = {
  rules: Rules
  /** Those of the person's groups; the first that names a page decides. */
  inheritedRules: readonly Rules[]
  /** Pages that are closed by default. */
  blocked?: readonly string[]
  /** Whatever isn't allowed is closed, because of the person or a group. */
  effectiveRestricted: boolean
  restricted: boolean
}
export type PageRulesChange = { set?: Rules; clear?: readonly string[]; restricted?: boolean }

export async function getActivitySummary(client: ApiClient, window: AdminWindow): Promise<ActivitySummary> {
  const answer = await client.get('/api/activity-dashboard/summary', { query: { window } })
  if (!isRecord(answer)) throw emptyAnswer('summary')
  const isReady = answer.schema_ready !== false
  if (isReady && !isRecord(answer.totals)) throw emptyAnswer('totals')
  const people = <Item>(list: unknown) => (Array.isArray(list) ? (list.filter(hasUser) as Item[]) : [])
  return {
    schema_ready: isReady,
    totals: isRecord(answer.totals) ? answer.totals : {},
    active_now: people(answer.active_now),
    logins: people(answer.logins),
    feed: people(answer.feed),
  }
}

export async function getUserActivity(
  client: ApiClient,
  user: string,
  { limit = 200, company, pathPrefix }: { limit?: number; company?: string; pathPrefix?: string } = {},
): Promise<UserActivityLog> {
  const query = { user, limit, company, path_prefix: pathPrefix }
  const answer = await client.get('/api/admin/portal-usage/user-activity', { query })
  if (!isRecord(answer)) throw emptyAnswer('log')
  return { ...answer, items: Array.isArray(answer.items) ? answer.items.filter(isRecord) : [] }
}

export async function listAdminUsers(client: ApiClient, company: string): Promise<AdminUser[]> {
  return listIn(await client.get('/api/admin/users', { query: { company } }), 'users', isAdminUser)
}

export async function getPageCatalog(client: ApiClient, company: string): Promise<PageCatalogEntry[]> {
  return listIn(await client.get('/api/access/pages/catalog', { query: { company } }), 'pages', isPage)
}

export async function getPageRules(client: ApiClient, company: string, subject: string): Promise<PageRules> {
  const answer = await client.get('/api/access/pages/rules', { query: { company, subject } })
  // Without rules every page would read as open.
  if (!isRecord(answer) || !isRecord(answer.rules)) throw emptyAnswer('rules')
  const { blocked, inheritedRules } = answer
  return {
    rules: readRules(answer.rules),
    inheritedRules: Array.isArray(inheritedRules) ? inheritedRules.filter(isRecord).map(readRules) : [],
    ...(Array.isArray(blocked) && { blocked: blocked.filter(href => typeof href === 'string') }),
    effectiveRestricted: answer.effectiveRestricted === true,
    restricted: answer.restricted === true,
  }
}

export async function putPageRules(
  client: ApiClient,
  company: string,
  subject: string,
  { clear, restricted, set }: PageRulesChange,
): Promise<void> {
  await client.put('/api/access/pages/rules', {
    company,
    subject,
    ...(set && Object.keys(set).length > 0 && { set }),
    ...(clear?.length && { clear }),
    ...(restricted !== undefined && { restricted }),
  })
}

const readRules = (rules: Record<string, unknown>): Rules =>
  Object.fromEntries(Object.entries(rules).filter((rule): rule is [string, PageEffect] =>
    rule[1] === 'allow' || rule[1] === 'deny'))

const hasUser = (value: unknown) => isRecord(value) && typeof value.user === 'string' && value.user !== ''
const isAdminUser = (value: unknown): value is AdminUser => isRecord(value) && typeof value.email === 'string'
const isPage = (value: unknown): value is PageCatalogEntry => isRecord(value) && typeof value.href === 'string'
