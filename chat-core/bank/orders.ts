import { approvePayments, fetchPayment, type Payment, type PaymentApproval } from '../api/bank.ts'
import { isUnanswered, ZeltoHttpError } from '../api/client.ts'
import { errorText } from '../api/errorText.ts'
import { sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { sleep, type Clock } from '../clock.ts'
import { paymentStatusClass, paymentStatusText } from './payments.ts'

type Order = {
  company: string
  paymentId: string
  /** As the person saw it when they pressed the button. */
  status: Payment['status']
}
type Notice = { text: string; tone: 'info' | 'error' }
export type Outcome = {
  notice: Notice
  /** Missing when the bank has the order, but its answer was lost. */
  approval?: PaymentApproval
}

const FIRST_PAUSE_MS = 1000
const LONGEST_PAUSE_MS = 15_000

/**
 * Sends payments to the bank, each once. The server has no key by which it could know an order again; so after one without
 * an answer, the payment itself has to tell whether the bank has it, before anybody may send it again.
 */
export function createOrders(chat: ChatStore, clock: Clock) {
  /**
   * Payments whose last order got no answer and left no trace, by company and id, with the status from before it. It may
   * still arrive, and the person may see the new status before they press again. It is the payment that is in doubt,
   * whichever account opens meanwhile.
   */
  const doubtful = new Map<string, Payment['status']>()

  /** The payment as it is now, however long the line is dead. Null when nobody will tell us. */
  async function read({ company, paymentId }: Order): Promise<Payment | null> {
    const isSameAccount = sameAccount(chat.getState)
    for (let pause = FIRST_PAUSE_MS; isSameAccount(); pause = Math.min(pause * 2, LONGEST_PAUSE_MS)) {
      const { client } = chat.getState()
      try {
        const payment = (await fetchPayment(client, company, paymentId))?.payment
        if (payment) return payment
      } catch (error) {
        if (!mayPass(error)) return null
      }
      await sleep(clock, Math.max(pause, client.gate.rateLimitRemaining()))
    }
    return null
  }

  /** What came of an order that the payment itself shows, or null while it shows none. */
  async function findTrace(order: Order): Promise<Outcome | null> {
    const payment = await read(order)
    if (!payment || payment.status === order.status) return null
    const isRefused = paymentStatusClass(payment.status) === 'bad'
    return { notice: isRefused ? { text: paymentStatusText(payment.status), tone: 'error' } : sent }
  }

  return {
    /** Never rejects. `onDoubt` hears what to say while it is unclear whether the bank has the order. */
    async send(order: Order, onDoubt: (notice: Notice) => void): Promise<Outcome> {
      const { company, paymentId } = order
      const key = `${company}:${paymentId}`
      const isSameAccount = sameAccount(chat.getState)
      const trace = doubtful.has(key) ? await findTrace({ ...order, status: doubtful.get(key) }) : null
      doubtful.delete(key)
      if (trace) return trace
      // Looking may take long, and nobody has asked the account that is open by now to approve anything.
      if (!isSameAccount()) return { notice: { text: NOT_SENT, tone: 'error' } }
      try {
        return { approval: await approvePayments(chat.getState().client, company, [paymentId]), notice: sent }
      } catch (error) {
        const failed: Outcome = { notice: { text: errorText(error, NOT_SENT), tone: 'error' } }
        if (!isUnanswered(error)) return failed
        onDoubt({ text: 'Vi fikk ikke svar, og ser etter om banken har fått godkjenningen …', tone: 'info' })
        const lateTrace = await findTrace(order)
        if (!lateTrace) doubtful.set(key, order.status)
        return lateTrace ?? failed
      }
    },
  }
}

const NOT_SENT = 'Godkjenningen ble ikke sendt.'
const sent: Notice = { text: 'Sendt til banken. Fullfør signeringen hvis banken ber om det.', tone: 'info' }

/** A lost login is being repaired while we wait. */
const mayPass = (error: unknown) => error instanceof ZeltoHttpError && (error.isTransient || error.status === 401)
