/** All that has gone between a company and a customer who doesn't pay. */
import type { CreditThread, CreditThreadItem } from '../api/credit.ts'
import { dayMonth } from '../text/dates.ts'

const kindLabels: ReadonlyMap<string, string> = new Map([
  ['notice', 'Brev'],
  ['reply', 'Svar'],
  ['bounce', 'Kom ikke fram'],
  ['promise', 'Løfte'],
  ['agreement', 'Avtale'],
  ['closure', 'Stenging'],
])
const deliveryLabels: ReadonlyMap<string, string> = new Map([
  ['accepted', 'tatt imot av SES'],
  ['delivered', 'levert'],
  ['bounced', 'spratt'],
  ['complaint', 'klaget på'],
  ['rejected', 'avvist'],
])

export const creditThreadLines = ({ items }: CreditThread, most: number): string[] =>
  (items ?? []).slice(0, Math.max(most, 0)).map(item => {
    const kind = item.kind ?? ''
    return `${dayMonth(item.at)} ${kindLabels.get(kind) ?? kind}${detailOf(item)}`
  })

function detailOf(item: CreditThreadItem): string {
  switch (item.kind) {
    case 'notice': {
      const { delivery } = item
      return `: ${item.label || item.template_key || ''}${delivery ? ` (${deliveryLabels.get(delivery) ?? delivery})` : ''}`
    }
    case 'reply':
      return ` fra ${item.from_email ?? ''}`.trimEnd()
    case 'bounce':
      return `: ${item.recipient ?? ''}`.trimEnd()
    case 'promise':
      return `: ${item.amount ?? '—'} kr innen ${item.due_date ?? '—'}`
    case 'agreement':
      return `: ${item.total_amount ?? '—'} kr over ${item.installment_count ?? '—'} terminer`
    case 'closure':
      return `: frist ${item.deadline ?? '—'}${item.status ? ` · ${item.status}` : ''}`
    default:
      return ''
  }
}

/** What a reader has to know about the list; '' when it speaks for itself. */
export function creditThreadNotice({ items, inbox }: CreditThread): string {
  if (inbox?.ready === false && inbox.detail) return inbox.detail
  return items?.length ? '' : 'Ingenting har gått mellom oss og denne kunden ennå.'
}

/** "45 til"; '' when all are shown. */
export function creditThreadMore({ total }: CreditThread, shown: number): string {
  const more = (total ?? 0) - Math.max(shown, 0)
  return more > 0 ? `${more} til` : ''
}
