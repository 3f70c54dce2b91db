import { accountId } from '../../common/account.ts'
import { answerCall, callEventsPath, declineCall, fetchIncomingCalls, tellsOfCalls } from '../api/calls.ts'
import { runEventStream } from '../api/ndjson.ts'
import type { Session } from '../api/types.ts'
import { openAccount } from '../chat/accountChange.ts'
import { compareTexts, keepSame } from '../values.ts'
import type { CallsCore, GetCalls, IncomingActions, SetCalls } from './callsStore.ts'
import { refusalText } from './refusals.ts'
import { ringsUntil, unsettledCalls, type IncomingCall } from './rings.ts'

const POLL_MS = 5_000
/** While the server tells of news by itself, or nobody looks. */
const CALM_POLL_MS = 30_000
const CHECK_MS = 1_000

/** What rings for any of the person's accounts. */
export function createIncomingCalls(set: SetCalls, get: GetCalls, core: CallsCore): IncomingActions {
  const { account, clientFor, clock } = core
  /** Answered or declined here, with the ring time for which that holds. */
  const settled = new Map<string, number>()
  const refreshers = new Set<() => Promise<unknown>>()

  function settle({ code, ...call }: IncomingCall): void {
    settled.set(code, ringsUntil(call) ?? get().now())
    set(({ incoming }) => ({ incoming: incoming.filter(one => one.code !== code) }))
  }

  return {
    watch(accounts, { isHidden = () => false } = {}) {
      /** By account, each with the number of the question that it answers. */
      const lists = new Map<string, { question: number; calls: IncomingCall[] }>()
      let questions = 0
      let stopped = false

      const show = () => {
        const calls = [...lists.values()].flatMap(list => list.calls)
          .toSorted((a, b) => compareTexts(b.created_at, a.created_at))
        const incoming = keepSame(get().incoming, unsettledCalls(calls, settled, get().now()))
        if (incoming !== get().incoming) set({ incoming })
      }
      const fetchCalls = async (session: Session) => {
        const id = accountId(session)
        const question = ++questions
        // An account that can't be asked shows no calls until it can.
        const answer = await fetchIncomingCalls(clientFor(session)).catch(() => null)
        // One that was overtaken doesn't know of the newest ring.
        if (stopped || question < (lists.get(id)?.question ?? 0)) return
        if (answer?.ringSeconds) set({ ringSeconds: answer.ringSeconds })
        lists.set(id, { question, calls: (answer?.calls ?? []).map(call => ({ ...call, account: session })) })
        show()
      }

      const stops = accounts.map(session => {
        let isStreaming = false
        let timer: unknown
        const poll = async () => {
          await fetchCalls(session)
          if (!stopped) timer = clock.setTimeout(poll, isStreaming || isHidden() ? CALM_POLL_MS : POLL_MS)
        }
        void poll()
        const client = clientFor(session)
        const stopStream = runEventStream(client, client.url(callEventsPath), {
          onOpen: () => (isStreaming = true),
          onClose: () => (isStreaming = false),
          onLine: line => void (tellsOfCalls(line) && fetchCalls(session)),
        }, { clock })
        return () => {
          clock.clearTimeout(timer)
          stopStream()
        }
      })
      let check: unknown
      const checkTimes = () => {
        if (get().incoming.length > 0) show()
        check = clock.setTimeout(checkTimes, CHECK_MS)
      }
      checkTimes()
      const refresh = () => Promise.all(accounts.map(fetchCalls))
      refreshers.add(refresh)

      return () => {
        stopped = true
        clock.clearTimeout(check)
        stops.forEach(stop => stop())
        refreshers.delete(refresh)
        if (refreshers.size > 0) return
        const known = account.getState().accounts.map(accountId)
        set(({ incoming }) => ({ incoming: incoming.filter(call => known.includes(accountId(call.account))) }))
      }
    },

    async refreshIncoming() {
      await Promise.all(Array.from(refreshers, refresh => refresh()))
    },

    async answer(call) {
      settle(call)
      try {
        const { already, ring } = (await answerCall(clientFor(call.account), call.company, call.code)) ?? {}
        if (already && ring?.state !== 'answered') return { ok: false, reason: 'Anropet er avsluttet.' }
      } catch (error) {
        // The room is there all the same.
        set({ error: refusalText(error, 'Kunne ikke svare på anropet') })
      }
      await openAccount(account, call.account)
      return { ok: true }
    },

    async decline(call) {
      settle(call)
      // It then rings until its time is over.
      await declineCall(clientFor(call.account), call.company, call.code).catch(() => undefined)
    },
  }
}
