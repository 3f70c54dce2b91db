import { createStore, type StoreApi } from 'zustand/vanilla'
import { accountId } from '../../common/account.ts'
import { approveCsApproval, fetchCsApproval, rejectCsApproval, type CsApproval } from '../api/approvals.ts'
import { fetchPayment, type Payment } from '../api/bank.ts'
import { ZeltoHttpError } from '../api/client.ts'
import { onAccountChange, sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { approvalContext, approvalErrorText, type RejectReason } from './approval.ts'
import { fetchOrderLinkStatus, type OrderLinkStatus } from './orderStatus.ts'

export type ApprovalCard = {
  approval?: CsApproval
  /** Why there is none to show. */
  loadError?: string
  /** The reply as the person is changing it. */
  edited?: string
  isSending?: boolean
  /** What became of the last decision, when it wasn't taken. */
  actionError?: string
}
export type PaymentCard = { payment?: Payment; loadError?: string }
export type OrderCard = { status?: OrderLinkStatus; loadError?: string; isLoading?: boolean }

export type Decision = { kind: 'approve' } | { kind: 'edit' } | { kind: 'reject'; reason: RejectReason }

type Cards = {
  approvals: Readonly<Record<string, ApprovalCard>>
  payments: Readonly<Record<string, PaymentCard>>
  orders: Readonly<Record<string, OrderCard>>
}
export type LinkCardsState = Cards & {
  /** What is shown already stays until the answer is here. */
  loadApproval(company: string, approvalId: string): Promise<void>
  /** For a card that comes into sight, which may be often while somebody scrolls. */
  refreshApproval(company: string, approvalId: string): Promise<void>
  /** Null: the reply stays as it was. */
  editReply(company: string, approvalId: string, text: string | null): void
  decide(company: string, approvalId: string, decision: Decision): Promise<void>
  loadPayment(company: string, paymentId: string): Promise<void>
  refreshPayment(company: string, paymentId: string): Promise<void>
  loadOrderStatus(url: string): Promise<void>
}
export type LinkCardsStore = StoreApi<LinkCardsState>

/** The name of a card among those of its kind. */
export const cardKey = (company: string, id: string) => `${company}:${id}`

/**
 * What links in messages lead to, as far as it was fetched. It stays as long as the conversation is open, so that a card
 * which comes back into sight has its height at once. A reply that somebody is writing outlives the conversation, and waits
 * while another account is open.
 */
export function createLinkCards(chat: ChatStore): LinkCardsStore {
  const store = createStore<LinkCardsState>()((set, get) => {
    /** Counts the loads of each card: only the latest may answer. */
    const loads = new Map<string, number>()
    /** When each was asked for last. */
    const askedAt = new Map<string, number>()

    function change<Kind extends keyof Cards>(kind: Kind, key: string, fields: Cards[Kind][string]): void {
      set(state => ({ [kind]: { ...state[kind], [key]: { ...state[kind][key], ...fields } } }) as Partial<Cards>)
    }

    /** Answers what `fetch` does, unless the card was asked for again by then. */
    async function latest<Answer>(name: string, fetch: () => Promise<Answer>) {
      const load = (loads.get(name) ?? 0) + 1
      loads.set(name, load)
      askedAt.set(name, Date.now())
      const isCurrent = sameAccount(chat.getState)
      const outcome = await fetch().then(answer => ({ answer }), (error: unknown) => ({ error }))
      return loads.get(name) === load && isCurrent() ? outcome : null
    }

    const isFresh = (name: string, shown: object | undefined) =>
      shown !== undefined && Date.now() - (askedAt.get(name) ?? 0) < FRESH_MS

    async function loadApproval(company: string, id: string): Promise<void> {
      const key = cardKey(company, id)
      const outcome = await latest(`approval ${key}`, () => fetchCsApproval(chat.getState().client, company, id))
      if (!outcome) return
      if ('answer' in outcome && outcome.answer?.approval_request) {
        change('approvals', key, { approval: outcome.answer.approval_request, loadError: undefined })
      } else if (!isPassing(outcome) || !get().approvals[key]?.approval) {
        change('approvals', key, { loadError: textFor(outcome, {
          403: 'Du har ikke tilgang til denne godkjenningen.',
          404: 'Godkjenningen finnes ikke lenger.',
        }, 'Kunne ikke hente godkjenningen. Prøv igjen.') })
      }
    }

    async function loadPayment(company: string, id: string): Promise<void> {
      const key = cardKey(company, id)
      const outcome = await latest(`payment ${key}`, () => fetchPayment(chat.getState().client, company, id))
      if (!outcome) return
      if ('answer' in outcome && outcome.answer?.payment) {
        change('payments', key, { payment: outcome.answer.payment, loadError: undefined })
      } else if (!isPassing(outcome) || !get().payments[key]?.payment) {
        const refused = 'Du har ikke tilgang til denne betalingen.'
        change('payments', key, { loadError: textFor(outcome, {
          401: refused,
          403: refused,
          404: 'Betalingen finnes ikke lenger.',
        }, 'Kunne ikke hente betalingen.') })
      }
    }

    return {
      ...nothing,
      loadApproval,
      loadPayment,
      async refreshApproval(company, id) {
        const key = cardKey(company, id)
        if (!isFresh(`approval ${key}`, get().approvals[key]?.approval)) await loadApproval(company, id)
      },
      async refreshPayment(company, id) {
        const key = cardKey(company, id)
        if (!isFresh(`payment ${key}`, get().payments[key]?.payment)) await loadPayment(company, id)
      },
      editReply: (company, id, text) =>
        change('approvals', cardKey(company, id), { edited: text ?? undefined, actionError: undefined }),

      async decide(company, id, decision) {
        const key = cardKey(company, id)
        const card = get().approvals[key]
        if (!card?.approval || card.isSending) return
        change('approvals', key, { isSending: true, actionError: undefined })
        const isCurrent = sameAccount(chat.getState)
        const { client } = chat.getState()
        const reply = decision.kind === 'edit' ? card.edited?.trim() : undefined
        const isChanged = reply !== approvalContext(card.approval).draft.trim()
        let error: string | null = null
        try {
          const answer = decision.kind === 'reject'
            ? await rejectCsApproval(client, company, id, decision.reason)
            : await approveCsApproval(client, company, id, reply && isChanged ? { reply_text: reply } : {})
          if (answer?.ok !== true) error = approvalErrorText(answer?.error)
        } catch (failure) {
          error = approvalErrorText(failure)
        }
        if (!isCurrent()) return
        const status = decision.kind === 'reject' ? 'rejected' : 'executed'
        change('approvals', key, error === null
          ? { edited: undefined, approval: { ...card.approval, status, decided_by: chat.getState().me } }
          : { actionError: error })
        // Also after a failure: somebody else may have decided, or the answer alone was lost.
        await loadApproval(company, id)
        if (isCurrent()) change('approvals', key, { isSending: false })
      },

      async loadOrderStatus(url) {
        if (get().orders[url]?.isLoading) return
        change('orders', url, { isLoading: true, loadError: undefined })
        const outcome = await latest(`order ${url}`, () => fetchOrderLinkStatus(chat.getState().client, url))
        if (!outcome) return
        change('orders', url, 'answer' in outcome
          ? { isLoading: false, status: outcome.answer }
          : { isLoading: false, status: undefined, loadError: 'Kunne ikke hente status. Prøv igjen.' })
      },
    }
  })
  const openAccount = () => {
    const { session } = chat.getState()
    return session ? accountId(session) : ''
  }
  let account = openAccount()
  const waiting = new Map<string, Cards['approvals']>()
  onAccountChange(chat, () => {
    const begun = Object.entries(store.getState().approvals).filter(([, { edited }]) => edited)
    waiting.set(account, Object.fromEntries(begun.map(([key, { edited }]) => [key, { edited }])))
    const signedIn = chat.getState().accounts.map(accountId)
    for (const one of waiting.keys()) if (!signedIn.includes(one)) waiting.delete(one)
    account = openAccount()
    store.setState({ ...nothing, approvals: waiting.get(account) ?? {} })
  })
  chat.subscribe(({ activeId }, before) => {
    if (activeId === before.activeId) return
    const kept = Object.entries(store.getState().approvals).filter(([, card]) => card.isSending || card.edited)
    store.setState({ ...nothing, approvals: Object.fromEntries(kept) })
  })
  return store
}

const FRESH_MS = 20_000

const nothing: Cards = { approvals: {}, payments: {}, orders: {} }

type Outcome = { answer: unknown } | { error: unknown }

/** A failure that says nothing about the thing itself, so what was known of it stays. */
const isPassing = (outcome: Outcome) =>
  'error' in outcome && outcome.error instanceof ZeltoHttpError && outcome.error.isTransient

function textFor(outcome: Outcome, texts: Readonly<Record<number, string>>, otherwise: string): string {
  const status = 'error' in outcome && outcome.error instanceof ZeltoHttpError ? outcome.error.status : 0
  return texts[status] ?? otherwise
}
