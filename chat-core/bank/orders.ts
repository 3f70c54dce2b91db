import type { Id } from '../api/answers.ts'
import { approvePayments, fetchPayment, type Payment, type PaymentApproval } from '../api/bank.ts'
import { ZeltoHttpError } from '../api/client.ts'
import { errorText } from '../api/errorText.ts'
import { sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { sleep, type Clock } from '../clock.ts'
import { sendOnce, type LostTry } from '../sendOnce.ts'
import { paymentStatusClass, paymentStatusText } from './payments.ts'

/** How far a payment is at the bank. */
type Progress = Pick<Payment, 'status' | 'status_at'>
/** `seen`: as the person saw it when they pressed the button. */
type Order = { company: string; paymentId: Id; seen: Progress }
type Notice = { text: string; tone: 'info' | 'error' }
export type Outcome = {
  notice: Notice
  /** Missing when the bank has the order, but its answer was lost. */
  approval?: PaymentApproval
}

const FIRST_PAUSE_MS = 1000
const LONGEST_PAUSE_MS = 15_000

/**
 * Sends payments to the bank, each once: after an order without an answer the payment itself has to tell whether the bank
 * has it, before anybody may send it again.
 */
export function createOrders(chat: ChatStore, clock: Clock) {
  /**
   * Orders that got no answer and left no trace, by company and payment. They may still arrive, and the person may see the
   * new status before they press again. It is the payment that is in doubt, whichever account opens meanwhile.
   */
  const doubtful = new Map<string, LostTry<string, Progress>>()

  /** The payment as it is now, however long the line is dead. Null once another account is open. */
  async function read({ company, paymentId }: Order): Promise<Payment | null> {
    const isSameAccount = sameAccount(chat.getState)
    for (let pause = FIRST_PAUSE_MS; isSameAccount(); pause = Math.min(pause * 2, LONGEST_PAUSE_MS)) {
      const { client } = chat.getState()
      try {
        const payment = (await fetchPayment(client, company, paymentId))?.payment
        if (payment) return payment
      } catch (error) {
        if (!mayPass(error)) throw error
      }
      await sleep(clock, Math.max(pause, client.gate.rateLimitRemaining()))
    }
    return null
  }

  /** What came of an order that the payment itself shows, if it shows anything. */
  async function findTrace(order: Order, before: Progress): Promise<Outcome | undefined> {
    const payment = await read(order)
    if (!payment) return undefined
    // A payment that was being processed may have the same status after it was approved.
    if (payment.status === before.status) return payment.status_at === before.status_at ? undefined : { notice: unclear }
    const isRefused = paymentStatusClass(payment.status) === 'bad'
    return { notice: isRefused ? { text: paymentStatusText(payment.status), tone: 'error' } : sent }
  }

  return {
    /** Never rejects. `onDoubt` hears what to say while it is unclear whether the bank has the order. */
    async send(order: Order, onDoubt: (notice: Notice) => void): Promise<Outcome> {
      const { company, paymentId, seen } = order
      const key = `${company}:${paymentId}`
      const isSameAccount = sameAccount(chat.getState)
      const outcome = await sendOnce({
        work: key,
        lost: doubtful.get(key),
        clock,
        note: async () => seen,
        async send(): Promise<Outcome> {
          // Looking may take long, and nobody has asked the account that is open by now to approve anything.
          if (!isSameAccount()) throw new Error(NOT_SENT)
          return { approval: await approvePayments(chat.getState().client, company, [paymentId]), notice: sent }
        },
        find({ before }) {
          onDoubt({ text: 'Vi fikk ikke svar, og ser etter om banken har fått godkjenningen …', tone: 'info' })
          return findTrace(order, before)
        },
      })
      if (outcome.state === 'failed' && outcome.lost) doubtful.set(key, outcome.lost)
      else doubtful.delete(key)
      if (outcome.state !== 'failed') return outcome.item
      const { error, lost } = outcome
      return { notice: { ...unclear, text: errorText(error, lost ? unclear.text : NOT_SENT) } }
    },
  }
}

const NOT_SENT = 'Godkjenningen ble ikke sendt.'
const sent: Notice = { text: 'Sendt til banken. Fullfør signeringen hvis banken ber om det.', tone: 'info' }
const unclear: Notice = {
  text: 'Vi fikk ikke svar. Banken kan ha fått godkjenningen, så se på betalingen før du trykker igjen.',
  tone: 'error',
}

/** A lost login is being repaired while we wait. */
const mayPass = (error: unknown) => error instanceof ZeltoHttpError && (error.isTransient || error.status === 401)
