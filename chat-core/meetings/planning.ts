import { isUnanswered } from '../api/client.ts'
import type { MeetingMode } from '../api/meetingCalendar.ts'
import { meetingLink } from '../api/meetings.ts'
import { parseRef } from '../api/refs.ts'
import type { ConversationRef } from '../api/types.ts'
import { sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import type { NoticeStore } from '../notices/notices.ts'
import type { MeetingDayStore } from './meetingDayStore.ts'
import { refusalText } from './refusals.ts'

export type MeetingPlan = { title: string; start: Date; durationMin: number; mode: MeetingMode }
type PlanningStores = { chat: ChatStore; meetingDay: MeetingDayStore; notices: NoticeStore }

/** The company in which a conversation meets. One outside all companies meets in the open one. */
export function meetingCompany(chat: ChatStore, ref: ConversationRef): string {
  const { company } = parseRef(ref)
  return company === 'direct' ? chat.getState().company : company
}

/**
 * Books a meeting for a conversation and tells everybody there. Rejects with a text for the person. Once another account
 * is open, nobody there can be told, and a notice says how it went.
 */
export async function planMeeting(
  { chat, meetingDay, notices }: PlanningStores,
  ref: ConversationRef,
  plan: MeetingPlan,
): Promise<void> {
  const { durationMin, mode, start, title } = plan
  const isSameAccount = sameAccount(chat.getState)
  const show = (text: string) =>
    notices.getState().show({ key: 'meeting-booking', text, tone: 'error', retrying: false }, 0)
  // The server names times too, when the room is taken: on the clock by which the person chooses.
  const tz = Intl.DateTimeFormat().resolvedOptions().timeZone
  const booking = { title, start: start.toISOString(), durationMin, mode, tz }
  let joinCode: string | undefined
  try {
    ({ joinCode } = await meetingDay.getState().book(booking, meetingCompany(chat, ref)))
  } catch (failure) {
    const text = isUnanswered(failure) ? noAnswerText : refusalText(failure, 'Kunne ikke booke møtet')
    if (!isSameAccount()) show(text)
    throw new Error(text, { cause: failure })
  }
  const { sendTo, session } = chat.getState()
  if (!isSameAccount()) return show(untoldText)
  const notice = bookedNotice(plan, joinCode && session ? meetingLink(session.baseUrl, joinCode) : null)
  void sendTo(ref, notice, `mote-${Date.now()}`)
}

const noAnswerText = 'Fikk ikke svar fra serveren. Møtet kan være booket likevel, så sjekk møterommet før du prøver igjen.'
const untoldText = 'Møtet er booket, men samtalen har ikke fått beskjed. Si fra til deltakerne selv.'

function bookedNotice({ start, title }: MeetingPlan, link: string | null): string {
  const timeIn = (timeZone?: string) =>
    start.toLocaleString('nb-NO', { weekday: 'long', hour: '2-digit', minute: '2-digit', timeZone })
  // The others read it by their own clock, not by that of whoever travels.
  const norwegian = timeIn('Europe/Oslo')
  const time = timeIn() === norwegian ? norwegian : `${norwegian} norsk tid`
  return `📅 Møte booket: «${title}» ${time}${link ? ` — bli med her: ${link}` : ''}`
}
