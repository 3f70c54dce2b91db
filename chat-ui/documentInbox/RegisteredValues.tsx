import type { InboxDocument, InboxHistoryEvent, RegisteredDocument } from '../../chat-core/api/documentInbox.ts'
import {
  formatDocumentAmount, formatDocumentDate, historyEventLabel, historyValueText, isCorrected, isUnreconciledDraft,
  unreconciledText,
} from '../../chat-core/documents/inboxTexts.ts'
import { formatDayAndClock } from '../../chat-core/text/dates.ts'
import { ErrorLine, LabelValueRow, PillButton, SectionHeader, Text } from '../kit/index.ts'
import { useInbox, useStores } from '../stores.tsx'
import { useToday } from '../useToday.ts'
import styles from './inbox.module.css'
import { useOpenOnWeb } from './openOnWeb.ts'

/** What people made of what the AI read, and who did. */
export function RegisteredValues({ document }: { document: InboxDocument }) {
  const { documentInbox } = useStores()
  const registered = useInbox(state => state.detail?.registered)
  const canCorrect = useInbox(state => state.detail?.actions?.can_correct === true)
  const history = useInbox(state => state.history)
  const isLoading = useInbox(state => state.historyLoading)
  const error = useInbox(state => state.historyError)
  const openOnWeb = useOpenOnWeb(document)
  if (!registered && !canCorrect) return null
  return (
    <section>
      <SectionHeader label="Registrerte verdier" />
      {registered && isCorrected(registered) ? <Corrected registered={registered} /> : (
        <Text as="p" size="secondary" tone="muted">Ingen har rettet det AI leste.</Text>
      )}
      <div className={styles.buttons}>
        {!history && <PillButton label="Vis historikk" disabled={isLoading} onPress={() => void documentInbox.getState().loadHistory()} />}
        {canCorrect && <PillButton label="Rett i Zelto på nett ↗" onPress={openOnWeb} />}
      </div>
      <ErrorLine text={error} />
      {history && <History events={history} />}
    </section>
  )
}

function Corrected({ registered }: { registered: RegisteredDocument }) {
  const today = useToday()
  const { at, by, revision, values } = registered
  const { currency, document_date, document_no, due_date, lines, net_amount, supplier_name, total_amount, vat_amount } = values ?? {}
  const count = lines?.length ?? 0
  const shown = [
    ['Leverandør', supplier_name],
    ['Dokumentnummer', document_no],
    ['Dokumentdato', formatDocumentDate(document_date)],
    ['Forfall', formatDocumentDate(due_date)],
    ['Netto', formatDocumentAmount(net_amount, currency)],
    ['MVA', formatDocumentAmount(vat_amount, currency)],
    ['Totalt inkl. MVA', formatDocumentAmount(total_amount, currency)],
    ['Linjer', count > 0 && `${count} ${count === 1 ? 'linje' : 'linjer'}`],
  ] as const
  return (
    <>
      <Text as="p" size="secondary" tone="muted">
        {[`Rettet av ${by || 'ukjent'}`, `versjon ${revision}`, formatDayAndClock(at, today)].filter(Boolean).join(' · ')}
      </Text>
      {isUnreconciledDraft(registered) && <Text as="p" role="alert" tone="danger" weight="600">{unreconciledText}</Text>}
      <div className={styles.values}>
        {shown.map(([label, value]) => value && <LabelValueRow key={label} label={label} value={value} />)}
      </div>
    </>
  )
}

function History({ events }: { events: readonly InboxHistoryEvent[] }) {
  const today = useToday()
  if (events.length === 0) return <Text as="p" size="secondary" tone="muted">Ingen endringer er registrert.</Text>
  return (
    <ol aria-label="Historikk">
      {events.map((event, index) => (
        <li key={`${event.at} ${index}`} className={styles.event}>
          <Text as="p" size="secondary" weight="600">
            {[historyEventLabel(event), event.actor, formatDayAndClock(event.at, today)].filter(Boolean).join(' · ')}
          </Text>
          {event.reason && <Text as="p" size="secondary">«{event.reason}»</Text>}
          {event.changes?.map(({ after, before, field, label }, at) => (
            <Text as="p" key={`${field} ${at}`} size="secondary" className={styles.selectable}>
              {label}: {historyValueText(before, field, 'before')} → {historyValueText(after, field, 'after')}
            </Text>
          ))}
          {event.kind === 'correction' && event.reconciled === false && (
            <Text as="p" size="secondary" tone="danger">{unreconciledText}</Text>
          )}
        </li>
      ))}
    </ol>
  )
}
