import type { AdminUser, AdminWindow } from '../api/admin.ts'
import { ZeltoHttpError } from '../api/client.ts'

export type AdminSection = 'presence' | 'logins' | 'log' | 'access'

export const adminSections: readonly { key: AdminSection; label: string }[] = [
  { key: 'presence', label: 'På nå' },
  { key: 'logins', label: 'Innlogginger' },
  { key: 'log', label: 'Logg' },
  { key: 'access', label: 'Sidetilgang' },
]

export const adminWindows: readonly { key: AdminWindow; label: string }[] = [
  { key: 'live', label: 'Nå' },
  { key: '24h', label: '24 t' },
  { key: '7d', label: '7 d' },
  { key: '30d', label: '30 d' },
]

const eventLabels: Readonly<Record<string, string>> = {
  page_view: 'Åpnet',
  page_leave: 'Forlot',
  feature_use: 'Brukte',
  ui_click: 'Klikket',
  session_start: 'Logget inn',
  session_end: 'Logget ut',
  session_heartbeat: 'Aktiv',
}
const feedVerbs: Readonly<Record<string, string>> = { page_view: 'åpnet', feature_use: 'brukte', ui_click: 'klikket' }

/** What the client has no word for is shown as it comes. */
const wordIn = (words: Readonly<Record<string, string>>) => (event: string | null | undefined): string =>
  (event && Object.hasOwn(words, event) ? words[event] : event) ?? ''

/** Stands alone, in a person's own log. */
export const adminEventLabel = wordIn(eventLabels)
/** Stands after a name. */
export const adminFeedVerb = wordIn(feedVerbs)

export function adminErrorText(failure: unknown, fallback: string): string {
  if (!(failure instanceof ZeltoHttpError)) return fallback
  if (failure.status === 403) return 'Kun for super admin.'
  return failure.isTransient ? 'Fikk ikke svar fra Zelto.' : fallback
}

export function adminRoleLabel({ companyRole, isCompanyAdmin, isSuperAdmin, role }: AdminUser): string {
  if (isSuperAdmin) return 'super admin'
  return isCompanyAdmin ? 'admin' : companyRole || role || ''
}

/** How long somebody stayed on a page; '' for a glance. */
export function formatDwell(ms: number | null | undefined): string {
  if (!ms || ms < 1000) return ''
  const seconds = Math.round(ms / 1000)
  if (seconds < 60) return `${seconds} s`
  const minutes = Math.round(seconds / 60)
  return minutes < 60 ? `${minutes} min` : `${Math.round(minutes / 60)} t`
}
