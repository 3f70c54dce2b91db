import { ZeltoHttpError } from '../api/client.ts'
import type { MeetingMode } from '../api/meetingCalendar.ts'
import { meetingLink } from '../api/meetings.ts'
import { parseRef } from '../api/refs.ts'
import type { ConversationRef } from '../api/types.ts'
import { sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import type { MeetingDayStore } from './meetingDayStore.ts'
import { refusalText } from './refusals.ts'

export type MeetingPlan = { title: string; start: Date; durationMin: number; mode: MeetingMode }
type PlanningStores = { chat: ChatStore; meetingDay: MeetingDayStore }

/** The company in which a conversation meets. One outside all companies meets in the open one. */
export function meetingCompany(chat: ChatStore, ref: ConversationRef): string {
  const { company } = parseRef(ref)
  return company === 'direct' ? chat.getState().company : company
}

/** Books a meeting for a conversation and tells everybody there. Rejects with a text for the person. */
export async function planMeeting({ chat, meetingDay }: PlanningStores, ref: ConversationRef, plan: MeetingPlan) {
  const { durationMin, mode, start, title } = plan
  const isSameAccount = sameAccount(chat.getState)
  // The server names times too, when the room is taken: on the clock by which the person chooses.
  const tz = Intl.DateTimeFormat().resolvedOptions().timeZone
  const booking = { title, start: start.toISOString(), durationMin, mode, tz }
  let joinCode: string | undefined
  try {
    ({ joinCode } = await meetingDay.getState().book(booking, meetingCompany(chat, ref)))
  } catch (failure) {
    const isUnknown = failure instanceof ZeltoHttpError && failure.status === 0
    throw new Error(isUnknown ? noAnswerText : refusalText(failure, 'Kunne ikke booke møtet'), { cause: failure })
  }
  const { sendTo, session } = chat.getState()
  if (!isSameAccount()) return
  const notice = bookedNotice(plan, joinCode && session ? meetingLink(session.baseUrl, joinCode) : null)
  void sendTo(ref, notice, `mote-${Date.now()}`)
}

const noAnswerText = 'Fikk ikke svar fra serveren. Møtet kan være booket likevel, så sjekk møterommet før du prøver igjen.'

function bookedNotice({ start, title }: MeetingPlan, link: string | null): string {
  const time = start.toLocaleString('nb-NO', { weekday: 'long', hour: '2-digit', minute: '2-digit' })
  return `📅 Møte booket: «${title}» ${time}${link ? ` — bli med her: ${link}` : ''}`
}
