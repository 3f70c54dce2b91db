import { useEffect } from 'react'
import { voucherPollMs } from '../../chat-core/vouchers/voucherStore.ts'
import { ListScreen, Middle, Over, Spinner, useKeys, useWindowSize } from '../kit/index.ts'
import { useAppActive, useComeBack, useInterval } from '../shell/activity.ts'
import { useCompanyChoice } from '../shell/companyChoice.ts'
import { useRecovery, useReload } from '../shell/reload.ts'
import { useChat, useStores, useVouchers } from '../stores.tsx'
import { queueOrder, VoucherQueueList } from './VoucherQueueList.tsx'
import { VoucherCardView } from './VoucherCardView.tsx'
import { VoucherQueueHeader } from './VoucherQueueHeader.tsx'
import { VoucherOriginalPanel } from './VoucherOriginal.tsx'
import styles from './vouchers.module.css'

/** How many columns a window of this width has: the queue, the voucher, and its original. */
const columnsFor = (width: number) => (width >= 1280 ? 3 : width >= 860 ? 2 : 1)

/** What waits for the books, approved with the paper beside the numbers. */
export function VoucherScreen() {
  const { vouchers } = useStores()
  const [company, chooseCompany] = useCompanyChoice()
  const adoption = useChat(state => state.adoption)
  const openDoc = useVouchers(state => state.openDoc)
  const isActive = useAppActive()
  const { width } = useWindowSize()
  const columns = columnsFor(width)
  const { close, keepFresh, refresh, show } = vouchers.getState()
  useEffect(() => void show(company), [show, company, adoption])
  useInterval(company !== '' && isActive, voucherPollMs, keepFresh)
  // Vouchers are corrected on the web, and whoever comes back from there wants to go on with theirs.
  useComeBack(keepFresh)
  useReload(() => refresh())
  useRecovery(() => (vouchers.getState().error ?? vouchers.getState().cardError) !== null, () => refresh({ quiet: true }))
  useKeys({ Escape: close }, { active: openDoc !== null })
  useFirstVoucher(columns > 1)

  const header = (
    <VoucherQueueHeader company={company} onCompany={chooseCompany} isNarrow={columns === 1} isCompact={width < 1100} />
  )
  if (columns === 1) {
    return (
      <ListScreen list={<VoucherQueueList header={header} />} isCovered={openDoc !== null}>
        {openDoc !== null && <Over><VoucherCardView hasBack hasOriginal /></Over>}
      </ListScreen>
    )
  }
  return (
    <div className={styles.screen}>
      {header}
      <div className={styles.panels}>
        <section className={styles.panel} style={{ width: columns === 3 ? 320 : 300 }} aria-label="Kø"><VoucherQueueList /></section>
        <section className={styles.card} aria-label="Bilag">
          {openDoc === null ? <Placeholder /> : <VoucherCardView hasOriginal={columns === 2} />}
        </section>
        {columns === 3 && (
          <section className={styles.panel} style={{ width: Math.min(520, Math.round(width * 0.32)) }} aria-label="Original">
            <VoucherOriginalPanel />
          </section>
        )}
      </div>
    </div>
  )
}

/** Beside the queue there is always a voucher, the first one unless somebody chose another. */
function useFirstVoucher(wanted: boolean): void {
  const { vouchers } = useStores()
  const first = useVouchers(state => (wanted && state.openDoc === null ? queueOrder(state)[0]?.doc : undefined))
  useEffect(() => {
    if (first !== undefined) void vouchers.getState().open(first)
  }, [vouchers, first])
}

function Placeholder() {
  const isLoading = useVouchers(state => state.loading)
  return (
    <Middle>
      {isLoading && <Spinner size={24} />}
      <p>{isLoading ? 'Henter køen fra Visma …' : 'Velg et bilag i køen.'}</p>
    </Middle>
  )
}
