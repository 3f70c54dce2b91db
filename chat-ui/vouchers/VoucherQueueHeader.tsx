import { formatClockTime, formatCount, formatVoucherMoney, voucherBuckets } from '../../chat-core/vouchers/texts.ts'
import { classes, PillButton, Pressable, ScrollArea, Text } from '../kit/index.ts'
import { CompanyFilterButton } from '../shell/CompanyFilterButton.tsx'
import { SectionTitleBar } from '../shell/TopBar.tsx'
import { useChat, useStores, useVouchers } from '../stores.tsx'
import { Banner, Dot, toneClass, VoucherPill } from './pieces.tsx'
import { useOpenVoucherOnWeb } from './useOpenVoucherOnWeb.ts'
import styles from './vouchers.module.css'

type Props = { company: string; onCompany: (company: string) => void; isNarrow: boolean; isCompact: boolean }

/** Whose vouchers these are, how fresh, how much waits, and a filter for each status. */
export function VoucherQueueHeader({ company, onCompany, isNarrow, isCompact }: Props) {
  const { vouchers } = useStores()
  const hasChoice = useChat(state => state.companies.length > 1)
  const isLoading = useVouchers(state => state.loading)
  const error = useVouchers(state => state.error)
  const partial = useVouchers(state => state.queue?.partial)
  const openOnWeb = useOpenVoucherOnWeb()
  return (
    <header className={classes(styles.header, isNarrow && styles.narrow)}>
      <div className={styles.top}>
        <SectionTitleBar title="Bilagsregistrering" />
        <Freshness />
        <div className={styles.actions}>
          {hasChoice && (
            <div className={styles.company}>
              <CompanyFilterButton
                mode="filter"
                allowAll={false}
                value={company}
                title="Vis bilag fra"
                hint="Bilagene som venter i Visma, for selskapet du velger."
                onSelect={onCompany}
              />
            </div>
          )}
          <PillButton label={isLoading ? 'Henter …' : 'Oppdater'} disabled={isLoading} onPress={() => void vouchers.getState().refresh()} />
          {!isNarrow && <PillButton label="Åpne i Zelto ↗" onPress={() => openOnWeb()} />}
        </div>
      </div>
      <div className={styles.overview}>
        <Waiting />
        <StatusFilters isCompact={isNarrow || isCompact} />
      </div>
      {error && <Banner tone="red" role="alert">{error}</Banner>}
      {partial && (
        <Banner tone="amber">
          Delvis lastet. {partial.total - partial.shown} av {partial.total} bilag mangler noen fakta.
        </Banner>
      )}
    </header>
  )
}

function Freshness() {
  const isFirst = useVouchers(state => state.loading && !state.queue)
  const hasError = useVouchers(state => state.error !== null)
  const fetchedAt = useVouchers(state => state.fetchedAt)
  const company = useVouchers(state => state.queue && (state.queue.company_name || state.queue.company))
  const time = formatClockTime(fetchedAt)
  const text = isFirst
    ? 'Henter fra Visma …'
    : fetchedAt && (hasError ? `Utdatert · hentet kl. ${time}` : `Lest direkte fra Visma · kl. ${time}`)
  return (
    <div className={styles.pills}>
      {text && <VoucherPill dot label={text} tone={hasError ? 'amber' : 'green'} />}
      {company && <VoucherPill label={`Visma Business NXT · ${company}`} tone="gray" />}
    </div>
  )
}

function Waiting() {
  const summary = useVouchers(state => state.queue?.summary)
  const count = useVouchers(state => state.queue?.items.filter(({ status }) => status !== 'bokfort').length)
  return (
    <div className={classes(styles.waiting, toneClass('sage'))}>
      <div className={styles.waitingLabel}>Venter på føring</div>
      <div className={styles.total}>{formatVoucherMoney(summary?.waiting_total, summary?.currency)}</div>
      <Text as="div" size="meta" tone="muted">
        {formatCount(count)} bilag · {formatCount(summary?.overdue_count)} forfalt · {formatCount(summary?.unbalanced_count)} ubalansert
      </Text>
    </div>
  )
}

function StatusFilters({ isCompact }: { isCompact: boolean }) {
  const { vouchers } = useStores()
  const chosen = useVouchers(state => state.status)
  const counts = useVouchers(state => state.queue?.summary?.counts)
  return (
    <ScrollArea horizontal className={classes(styles.tiles, isCompact && styles.compact)}>
      {voucherBuckets.map(({ hint, key, label, tone }) => {
        const title = key === 'bokfort' ? 'Bokført i dag' : label
        const count = formatCount(counts?.[key])
        return (
          <Pressable
            key={key}
            className={classes(styles.tile, toneClass(tone), chosen === key && styles.chosen)}
            aria-label={`${title}: ${count}`}
            aria-pressed={chosen === key}
            onPress={() => vouchers.getState().setStatus(key)}
          >
            <span className={styles.line}><Dot /><Text lines={1}>{title}</Text></span>
            <span className={styles.count}>{count}</span>
            <Text as="div" lines={1} size="meta" tone="muted">{hint}</Text>
          </Pressable>
        )
      })}
    </ScrollArea>
  )
}
