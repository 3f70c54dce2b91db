/** How the workbench names and writes what the accounting system knows. */
import { ZeltoHttpError } from '../api/client.ts'
import type { VoucherApproval, VoucherCard, VoucherCheck, VoucherQueueItem } from '../api/vouchers.ts'
import { formatClock, formatNamedDay } from '../text/dates.ts'
import { formatNumber } from '../text/numbers.ts'
import { isRecord } from '../values.ts'

export type VoucherTone = 'amber' | 'violet' | 'blue' | 'sage' | 'green' | 'red' | 'gray'

export const voucherBuckets = [
  { key: 'trenger-deg', label: 'Trenger deg', hint: 'mangler konto, avvik', tone: 'amber' },
  { key: 'til-godkjenning', label: 'Til godkjenning', hint: 'klar til ett klikk', tone: 'violet' },
  { key: 'til-attest', label: 'Til attest', hint: 'venter på en annen', tone: 'blue' },
  { key: 'klar-fra-regel', label: 'Klar fra regel', hint: 'regel med mandat', tone: 'sage' },
  { key: 'bokfort', label: 'Bokført', hint: 'fra denne skjermen', tone: 'green' },
] as const satisfies readonly { key: string; label: string; hint: string; tone: VoucherTone }[]
export type VoucherBucket = (typeof voucherBuckets)[number]['key']

/** Undefined for a status that nobody here knows. */
export const bucketOf = (status: string | null | undefined) => voucherBuckets.find(({ key }) => key === status)

export type VoucherGroup = { status: string; label: string; items: readonly VoucherQueueItem[] }

/** In the order of the buckets; what belongs to none comes last. */
export function groupQueueByBucket(items: readonly VoucherQueueItem[]): VoucherGroup[] {
  const groups = new Map<string, VoucherQueueItem[]>([...voucherBuckets.map(({ key }) => key), 'annet'].map(key => [key, []]))
  for (const item of items) groups.get(bucketOf(item.status)?.key ?? 'annet')!.push(item)
  return [...groups]
    .filter(([, found]) => found.length > 0)
    .map(([status, found]) => ({ status, label: bucketOf(status)?.label ?? 'Annet', items: found }))
}

const sourceTones: Readonly<Record<string, VoucherTone>> = {
  zelto_rule: 'sage', visma_rule: 'sage', visma_suggestion: 'blue', history: 'green', ai: 'amber', manual: 'violet',
  missing: 'red',
}
export const sourceTone = (kind: string | null | undefined): VoucherTone => sourceTones[kind ?? ''] ?? 'gray'

const outcomes: Readonly<Record<string, { tone: VoucherTone; glyph: string }>> = {
  ok: { tone: 'green', glyph: '✓' }, warn: { tone: 'amber', glyph: '!' }, error: { tone: 'red', glyph: '✕' },
}
export function checkLook({ outcome, blocks_approval }: VoucherCheck): { tone: VoucherTone; glyph: string } {
  const look = outcomes[outcome ?? ''] ?? { tone: 'gray', glyph: '—' }
  return blocks_approval ? { ...look, tone: 'red' } : look
}

/** What stops an approval comes first. */
export function sortedVoucherChecks({ checks }: VoucherCard): readonly VoucherCheck[] {
  const order = ['blocks', 'error', 'warn', 'unknown']
  const rank = ({ blocks_approval, outcome }: VoucherCheck) => {
    const place = order.indexOf(blocks_approval ? 'blocks' : (outcome ?? ''))
    return place < 0 ? order.length : place
  }
  return Array.isArray(checks) ? [...(checks as readonly VoucherCheck[])].sort((a, b) => rank(a) - rank(b)) : []
}

/** Why the checks didn't run. */
export const voucherChecksError = ({ checks }: VoucherCard): string | null =>
  isRecord(checks) && typeof checks.error === 'string' ? checks.error : null

export function formatVoucherAmount(value: unknown): string {
  const number = value === null || value === undefined || value === '' ? Number.NaN : Number(value)
  return Number.isFinite(number) ? formatNumber(number, { least: 2 }) : '—'
}

export function formatVoucherMoney(value: unknown, currency: string | null | undefined): string {
  const amount = formatVoucherAmount(value)
  return currency && amount !== '—' ? `${amount} ${currency}` : amount
}

export const formatCount = (value: number | null | undefined) =>
  value !== null && value !== undefined && Number.isFinite(value) ? formatNumber(value) : '—'

export const formatIsoDate = (text: string | null | undefined) => formatNamedDay(text) || '—'

export const formatClockTime = (time: string | null | undefined) => formatClock(time) || '—'

export function dueText(days: number | null | undefined): { text: string; late: boolean } {
  if (typeof days !== 'number' || Number.isNaN(days)) return { text: 'forfall ukjent', late: false }
  if (days < -1) return { text: `forfalt for ${-days} dager siden`, late: true }
  if (days > 1) return { text: `forfaller om ${days} dager`, late: false }
  const near = { '-1': 'forfalt i går', '0': 'forfaller i dag', '1': 'forfaller i morgen' }[String(days)]
  return { text: near ?? 'forfall ukjent', late: days <= 0 }
}

export function waitingText({ waiting_days: days, waiting_on }: VoucherQueueItem): string {
  if (typeof days !== 'number' || !(days >= 0)) return ''
  if (days === 0) return 'Kom i dag'
  const text = days === 1 ? 'Venter 1 dag' : `Venter ${days} dager`
  return waiting_on?.label ? `${text} på ${waiting_on.label}` : text
}

/** Of the name without what only says which kind of company it is. */
export function supplierInitials(name: string): string {
  const words = name.replace(/(^|\s)(AS|ASA|AB|A\/S|LTD|LIMITED|GMBH|INC)\.?(?=\s|$)/gi, ' ').trim().split(/\s+/)
  const [first = '', second] = words
  return (second ? first.charAt(0) + second.charAt(0) : first.slice(0, 2)).toUpperCase() || '?'
}

export const unknownSupplierText = 'Ukjent leverandør'

export function voucherWebUrl(baseUrl: string, company: string, doc?: string | null, status?: string | null): string {
  const query = new URLSearchParams({ client: company, ...(doc && { doc }), ...(status && { status }) })
  return `${baseUrl.replace(/\/+$/, '')}/bilagsregistrering?${query}`
}

export type VoucherNotice = { text: string; tone: 'ok' | 'info' | 'error' }

export function voucherApprovalNotice({ state, message }: VoucherApproval): VoucherNotice {
  switch (state) {
    case 'confirmed':
      return { text: 'Godkjent og sendt til Visma.', tone: 'ok' }
    case 'waiting':
      return { text: 'Venter på Visma. Bilaget bokføres når Visma svarer — du kan gå videre.', tone: 'info' }
    case 'conflict':
      return { text: message || 'Bilaget er endret i Visma siden du åpnet det. Hent det på nytt og se over.', tone: 'error' }
    case 'rejected':
      return { text: message || 'Du har ikke tilgang til å godkjenne dette bilaget.', tone: 'error' }
    case 'failed':
      return { text: message || 'Godkjenningen ble ikke fullført. Prøv igjen.', tone: 'error' }
    case 'unclear':
      return { text: message || 'Vi vet ikke om bilaget er godkjent. Prøv igjen, det bokføres bare én gang.', tone: 'error' }
  }
}

export function voucherErrorText(error: unknown, fallback: string): string {
  if (!(error instanceof ZeltoHttpError)) return fallback
  const said = isRecord(error.body) ? error.body.message : null
  if (typeof said === 'string' && said) return said
  return error.status === 0 ? 'Du er frakoblet. Du kan lese det som er lastet, men ikke godkjenne eller bokføre.' : fallback
}
