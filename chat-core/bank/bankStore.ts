import { createStore, type StoreApi } from 'zustand/vanilla'
import { accountId } from '../../common/account.ts'
import {
  fetchBankStatus, fetchPayment, getAccountEntries, getBankSummary, getPaymentApproval, type BankEntry, type BankSummary,
  type Payment, type PaymentApproval,
} from '../api/bank.ts'
import { emptyAnswer, type Id } from '../api/answers.ts'
import { errorText } from '../api/errorText.ts'
import { onAccountChange, onCompanyChange, sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { systemClock, type Clock } from '../clock.ts'
import type { NoticeStore } from '../notices/notices.ts'
import { formatMoney } from '../text/money.ts'
import { keepSame } from '../values.ts'
import { createOrders, type Outcome } from './orders.ts'

export type BankView = 'overview' | 'accounts' | 'entries' | 'payments'
export type BankNotice = { text: string; tone: 'info' | 'error' }

type BankFields = {
  /** All that stands here belongs to this company. Empty: nobody has asked yet, and the chat's company is meant. */
  company: string
  /** Whether this company has a bank; null: it hasn't said so here. */
  supported: boolean | null
  view: BankView
  summary: BankSummary | null
  /** A load that the person waits for is under way. */
  loading: boolean
  error: string | null
  accountId: string | null
  entries: readonly BankEntry[]
  entriesLoading: boolean
  entriesError: string | null
  paymentId: string | null
  payment: Payment | null
  paymentLoading: boolean
  paymentError: string | null
  /** How far the bank is with the open payment's signing. */
  approval: PaymentApproval | null
  /** About the open payment. */
  notice: BankNotice | null
  /** The payment opened by itself, with what the bank has answered. */
  cameBack: boolean
}

export type BankState = BankFields & {
  /** The payment whose approval is on its way; there is one at a time, whatever is shown meanwhile. */
  approving: { company: string; paymentId: string; name: string } | null
  /** When somebody last left Pay. What was read of a payment before that may be old. */
  leftAt: number
  /** Quiet: nobody waits for it. */
  refresh(options?: { company?: string; quiet?: boolean }): Promise<void>
  setView(view: BankView): void
  openAccount(accountId: Id): Promise<void>
  closeAccount(): void
  /** Quiet: what is shown of the payment stays until the answer is here. */
  openPayment(paymentId: Id, options?: { company?: string; quiet?: boolean }): Promise<void>
  closePayment(): void
  /** Sends the open payment to the bank. */
  approve(paymentId: string): Promise<void>
  /** Asks how far the signing is. */
  refreshApproval(): Promise<void>
  reset(): void
}
export type BankStore = StoreApi<BankState>

const nothing: BankFields = {
  company: '', supported: null, view: 'overview', summary: null, loading: false, error: null,
  accountId: null, entries: [], entriesLoading: false, entriesError: null,
  paymentId: null, payment: null, paymentLoading: false, paymentError: null, approval: null, notice: null, cameBack: false,
}

const ENTRIES_OF_ACCOUNT = 60

/** A company's lists in Pay. Over them a payment opens by itself once the bank has it, and says so. */
export const payPlace = (company: string) => `pay ${company}`

type World = { notices: NoticeStore; clock?: Clock }

/** A company's accounts and payments. Nothing of them is written down on the device. */
export function createBankStore(chat: ChatStore, { notices, clock = systemClock }: World): BankStore {
  const client = () => chat.getState().client
  const orders = createOrders(chat, clock)
  /** By account, company and payment. An account may be left and opened again before the bank has answered it. */
  const underWay = new Map<string, Promise<Outcome>>()
  const turns = { summary: 0, entries: 0, payment: 0, approval: 0 }

  /** Answers a test for after the wait: is this still the latest load of its kind, and for the open account? */
  function begin(kind: keyof typeof turns): () => boolean {
    const turn = ++turns[kind]
    const isSameAccount = sameAccount(chat.getState)
    return () => turns[kind] === turn && isSameAccount()
  }

  const store = createStore<BankState>((set, get) => {
    /** Another company begins with nothing. */
    function show(company: string): void {
      if (get().company === company) return
      get().reset()
      set({ company })
    }

    /** Pay stays on the screen for the payment's company, whatever the chat's company has. */
    async function findOutSupport(company: string): Promise<void> {
      const isSameAccount = sameAccount(chat.getState)
      const supported = await fetchBankStatus(client(), company).catch(() => null)
      if (supported !== null && isSameAccount() && get().company === company) set({ supported })
    }

    /** Says what came of an approval, wherever the person is by then. */
    function tell(company: string, paymentId: string, payment: Payment | null, { notice, approval }: Outcome): void {
      const state = get()
      const isOpen = state.paymentId === paymentId && state.company === company
      let { cameBack } = state
      if (!isOpen) {
        const isInTheWay = state.paymentId !== null || (state.company || chat.getState().company) !== company
        const opens = !isInTheWay && notice.tone !== 'error'
        const place = opens ? payPlace(company) : placeOf(company, paymentId)
        notices.getState().tell({ place, about: nameOf(payment), ...notice })
        if (!opens) return
        cameBack = true
      }
      void get().openPayment(paymentId, { company, quiet: true })
      set({ cameBack, notice, ...(approval && { approval }) })
    }

    return {
      ...nothing,
      approving: null,
      leftAt: 0,

      async refresh({ company = get().company, quiet = false } = {}) {
        if (!company) return set({ summary: null, error: 'Velg et selskap for å se banken.' })
        show(company)
        const isCurrent = begin('summary')
        if (!quiet) set({ loading: true, error: null })
        try {
          const summary = await getBankSummary(client(), company)
          if (!isCurrent()) return
          set(({ summary: old, supported }) => ({
            summary: old ? keepSummary(old, summary) : summary,
            loading: false,
            error: null,
            supported: summary.connection?.configured || supported,
          }))
        } catch (error) {
          if (isCurrent()) set({ loading: false, error: errorText(error, 'Kunne ikke hente banken. Prøv igjen.') })
        }
      },

      setView(view) {
        if (view !== get().view) set({ view, notice: null })
      },

      async openAccount(id) {
        const accountId = String(id)
        const { company, accountId: shown } = get()
        if (!company || !accountId) return
        const isCurrent = begin('entries')
        set({ accountId, entriesLoading: true, entriesError: null, ...(accountId !== shown && { entries: [] }) })
        try {
          const entries = await getAccountEntries(client(), company, accountId, { limit: ENTRIES_OF_ACCOUNT })
          if (isCurrent()) set({ entries: keepSame(get().entries, entries), entriesLoading: false })
        } catch (error) {
          if (!isCurrent()) return
          set({ entriesLoading: false, entriesError: errorText(error, 'Kunne ikke hente posteringene.') })
        }
      },

      closeAccount() {
        turns.entries += 1
        set({ accountId: null, entries: [], entriesLoading: false, entriesError: null })
      },

      async openPayment(id, { company = get().company, quiet = false } = {}) {
        const paymentId = String(id)
        if (!company || !paymentId) return
        show(company)
        const isCurrent = begin('payment')
        set({ paymentId, paymentLoading: true, paymentError: null })
        if (!quiet) {
          set({ payment: null, approval: null, notice: null, cameBack: false })
          void findOutSupport(company)
        }
        try {
          const payment = (await fetchPayment(client(), company, paymentId))?.payment
          if (!isCurrent()) return
          if (!payment) throw emptyAnswer('payment')
          set({ payment, paymentLoading: false })
          const listed = get().summary?.payments.find(one => String(one.payment_id) === paymentId)
          // The bank went on with it, so the balances may have changed, too.
          if (listed && listed.status !== payment.status) void get().refresh({ quiet: true })
        } catch (error) {
          if (!isCurrent()) return
          set({ paymentLoading: false, paymentError: errorText(error, 'Kunne ikke hente betalingen.') })
        }
      },

      closePayment() {
        turns.payment += 1
        turns.approval += 1
        set({
          paymentId: null, payment: null, paymentLoading: false, paymentError: null, approval: null, notice: null,
          cameBack: false,
        })
      },

      async approve(paymentId) {
        const { company, approving, payment } = get()
        if (!company || !paymentId || approving) return
        const isSameAccount = sameAccount(chat.getState)
        set({ approving: { company, paymentId, name: nameOf(payment) }, notice: null })
        notices.getState().dismiss(placeOf(company, paymentId))
        const { session } = chat.getState()
        const key = JSON.stringify([session && accountId(session), company, paymentId])
        const showDoubt = (notice: BankNotice) => {
          if (isSameAccount() && get().paymentId === paymentId && get().company === company) set({ notice })
        }
        const order = underWay.get(key)
          ?? orders.send({ company, paymentId: givenId(payment, paymentId), seen: payment ?? {} }, showDoubt).finally(() => underWay.delete(key))
        underWay.set(key, order)
        const outcome = await order
        if (!isSameAccount()) return
        set({ approving: null })
        tell(company, paymentId, payment, outcome)
      },

      async refreshApproval() {
        const { company, paymentId, approval } = get()
        if (!company || !paymentId || !approval) return
        const isCurrent = begin('approval')
        try {
          const next = await getPaymentApproval(client(), company, approval.id)
          if (!isCurrent()) return
          set({ approval: next, notice: null })
          await get().openPayment(paymentId, { company, quiet: true })
        } catch (error) {
          if (!isCurrent()) return
          set({ notice: { text: errorText(error, 'Kunne ikke lese signeringssteget.'), tone: 'error' } })
        }
      },

      reset() {
        for (const kind of Object.keys(turns) as (keyof typeof turns)[]) turns[kind] += 1
        set({ ...nothing, leftAt: clock.now() })
      },
    }
  })
  onCompanyChange(chat, () => store.getState().reset())
  onAccountChange(chat, () => store.setState({ approving: null }))
  return store
}

const placeOf = (company: string, paymentId: string) => `payment ${company}:${paymentId}`

/** The id as the server gave it, which may be a number. */
const givenId = (payment: Payment | null, id: string): Id => (String(payment?.payment_id) === id ? payment!.payment_id! : id)

const nameOf = (payment: Payment | null) =>
  [payment?.to_name || 'Ukjent mottaker', formatMoney(payment?.amount, payment?.currency)].join(', ')

/**
 * Whether Pay has something to show; null: not known yet. `known` is what the chat's company said, and another one may be
 * on the screen.
 */
export function hasBank(
  { company, paymentId, supported }: BankState,
  home: string,
  known: boolean | null | undefined,
): boolean | null | undefined {
  const isElsewhere = paymentId !== null || (company !== '' && company !== home)
  return supported ?? (isElsewhere ? null : known)
}

/** Rows that say the same stay the same objects, so that nobody draws them again. */
const keepSummary = (old: BankSummary, next: BankSummary): BankSummary =>
  keepSame(old, {
    ...next,
    accounts: keepSame(old.accounts, next.accounts),
    entries: keepSame(old.entries, next.entries),
    payments: keepSame(old.payments, next.payments),
  })
