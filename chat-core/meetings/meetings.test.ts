/*
 * Lets several people ring, answer, leave and meet in one workspace, each with a chat store,
 * calls, meetings and flows of their own. `open` signs a person in and starts watching for calls,
 * `ringing` waits until one has come, and the flows then lead into a room. Answers are held back,
 * refused or replaced, so that two actions cross at a chosen point. In the end the right people
 * must share a room, and nobody may be left ringing. The last tests check the rules for rings and
 * the lobby as plain functions.
 */
import { expect, test, vi } from 'vitest'
import { ENVIRONMENTS } from '../../common/settings.ts'
import { createTransport } from '../../workspace-server/testing/transport.ts'
import type { RingRecord, RingState } from '../api/calls.ts'
import type { ConversationRef } from '../api/types.ts'
import type { ChatStore, ChatWorld } from '../chat/chatStore.ts'
import { createWire, directWith, INGRID, JONAS, sessionOf } from '../chat/testing/client.ts'
import { fastClock } from '../chat/testing/clock.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createWriteAs } from '../chat/writing.ts'
import { noSecureEngine } from '../secure/engine.ts'
import { openDevice } from '../secure/testing/device.ts'
import { createCallsStore } from './callsStore.ts'
import { createMeetingFlows } from './flows.ts'
import { createLobby } from './lobby.ts'
import { createMeetingsStore } from './meetingsStore.ts'
import {
  isMeetingPlace, isMutual, isOutgoingRinging, ringsUntil, sharedCompany, unsettledCalls, type IncomingCall,
  type OutgoingCall,
} from './rings.ts'

const SILJE = 'silje.moen@solbakken.example'
const office = withWorkspace()

function meetingsOf(chat: ChatStore, { secure = noSecureEngine }: Pick<ChatWorld, 'secure'> = {}) {
  // Calls ring by the server's time, which doesn't run faster.
  const clock = { ...fastClock(20), now: Date.now }
  // Notices about missed calls are written through the same secure engine as the chat's own
  // messages; without one they can't be encrypted.
  const calls = createCallsStore(chat, { writeAs: createWriteAs(chat, { secure }), clock })
  const meetings = createMeetingsStore(chat)
  return { chat, calls, meetings, flows: createMeetingFlows(chat, { calls, meetings }) }
}

async function open(me: string, world: ChatWorld = {}) {
  const chat = await office.signIn(me, world)
  const all = meetingsOf(chat, world)
  // Watching is what brings in incoming calls. `stop` ends it, so that no questions go on after
  // the test.
  const stop = all.calls.getState().watch(chat.getState().accounts)
  return { ...all, stop }
}

const ringing = async ({ calls }: { calls: ReturnType<typeof meetingsOf>['calls'] }): Promise<IncomingCall> => {
  // Exactly one: a call that was placed twice would fail here.
  await eventually(() => expect(calls.getState().incoming).toHaveLength(1))
  return calls.getState().incoming[0]!
}

test('a colleague is rung once, answers, and both are in the same room', async () => {
  const [ingrid, jonas] = [await open(INGRID), await open(JONAS)]
  const ref = directWith(ingrid.chat, JONAS)
  // Pressed twice before the first has an answer. Both presses must end in a single call.
  await Promise.all([ingrid.flows.startMeeting(ref, 'video'), ingrid.flows.startMeeting(ref, 'video')])
  const call = await ringing(jonas)
  expect(call).toMatchObject({ caller_email: INGRID, with_video: true, title: 'Samtale', account: { me: JONAS } })
  expect(isOutgoingRinging(ingrid.calls.getState().outgoing, Date.now())).toBe(true)

  await jonas.flows.answer(call, 'audio')
  expect(jonas.calls.getState()).toMatchObject({ incoming: [], error: null })
  const { code } = ingrid.meetings.getState().active!
  // Called with video but answered with sound alone: how the person joins is their own choice,
  // whatever the caller asked for.
  expect(jonas.meetings.getState().active).toMatchObject({ code, company: 'solbakken', role: 'participant', video: false })
  await eventually(() =>
    expect(ingrid.calls.getState().outgoing!.rings).toMatchObject([{ callee_email: JONAS, state: 'answered' }]))

  await ingrid.meetings.getState().end()
  expect(ingrid.meetings.getState().active).toBeNull()
  jonas.flows.leave()

  await ingrid.flows.startMeeting(ref, 'audio')
  // Kept while the caller hangs up, to answer a call that is already over.
  const late = await ringing(jonas)
  ingrid.flows.leave()
  await eventually(() => expect(ingrid.calls.getState().outgoing!.over).toBe(true))
  await jonas.flows.answer(late, 'audio')
  // The late answer leads into no empty room; the person is told that the call has ended.
  expect(jonas.calls.getState().error).toBe('Anropet er avsluttet.')
  expect(jonas.meetings.getState().active).toBeNull()

  // Nobody answers into a room that was left for another call.
  await ingrid.flows.startMeeting(ref, 'audio')
  await ringing(jonas)
  const silje = await open(SILJE)
  await ingrid.chat.getState().startDirect(SILJE)
  await ingrid.flows.startMeeting(ingrid.chat.getState().activeId!, 'audio')
  // Ringing somebody else leaves the first room, and its call has to stop with it.
  await eventually(() => expect(jonas.calls.getState().incoming).toEqual([]))
  await ringing(silje)
  silje.stop()
  jonas.stop()
})

/** Two who ring each other at the same time, as each of them sees it. */
async function ringEachOther() {
  // Each gets a wire of their own, so that a test can hold up or refuse the requests of one and
  // leave the other alone.
  const [here, there] = [createWire(office.workspace, INGRID), createWire(office.workspace, JONAS)]
  const [ingrid, jonas] = [await open(INGRID, { fetch: here.fetch }), await open(JONAS, { fetch: there.fetch })]
  await Promise.all([
    ingrid.flows.startMeeting(directWith(ingrid.chat, JONAS), 'audio'),
    jonas.flows.startMeeting(directWith(jonas.chat, INGRID), 'audio'),
  ])
  const codeOf = ({ meetings }: typeof ingrid) => meetings.getState().active?.code
  // `forHer` is the call that he placed, so its code is that of his room, and `forHim` leads to
  // hers.
  return {
    ingrid, jonas, here, there, codeOf,
    forHer: await ringing(ingrid),
    forHim: await ringing(jonas),
    stop() {
      ingrid.stop()
      jonas.stop()
    },
  }
}

test.each([
  ['everybody', false],
  ['only the caller', true],
])('two who ring each other and both answer meet, where %s may see how a call goes', async (_who, isPrivate) => {
  const { codeOf, forHer, forHim, here, ingrid, jonas, stop, there } = await ringEachOther()
  if (isPrivate) {
    // Neither may ask how the other's call goes, so they have to find each other without that
    // answer.
    here.refuse(`/calls/${forHer.code}`)
    there.refuse(`/calls/${forHim.code}`)
  }
  await Promise.all([ingrid.flows.answer(forHer, 'audio'), jonas.flows.answer(forHim, 'audio')])
  // Each answer leads into the other's room, so at first they merely change places. Both then
  // settle on the code that sorts first: of `abc` and `abd` it is `abc`, and the one who left that
  // room goes back.
  const [place] = [forHer.code, forHim.code].toSorted()
  await eventually(() => expect([codeOf(ingrid), codeOf(jonas)]).toEqual([place, place]))
  stop()
})

test.each([
  ['one of them', false],
  ['both', true],
])('two who ring each other meet also where %s answered before their own call was placed', async (_who, areBothLate) => {
  const people = await Promise.all([[INGRID, JONAS], [JONAS, INGRID]].map(async ([me, other]) => {
    const wire = createWire(office.workspace, me!)
    const one = await open(me!, { fetch: wire.fetch })
    // The call is placed and rings at the other end, but the caller doesn't hear of it until
    // `placeLate` is called.
    const placeLate = await wire.hold('/mote/calls', () => one.flows.startMeeting(directWith(one.chat, other!), 'audio'))
    return { ...one, placeLate }
  }))
  const calls = await Promise.all(people.map(ringing))
  const [place] = calls.map(({ code }) => code).toSorted()
  // Whoever is rung from there has left a room of their own.
  const guest = calls.findIndex(({ code }) => code === place)
  // With one of them late, the guest learns of their own call before answering. With both late,
  // neither knows the code of their own room yet when they answer.
  if (!areBothLate) await people[guest]!.placeLate()
  await Promise.all(people.map(({ flows }, index) => flows.answer(calls[index]!, 'audio')))
  // Only now do the late ones learn which room was theirs, and they still have to end up in the
  // common one.
  await Promise.all(people.map(({ placeLate }) => placeLate()))
  const places = () => people.map(({ meetings }) => meetings.getState().active?.code)
  await eventually(() => expect(places()).toEqual([place, place]))
  for (const { stop } of people) stop()
})

test('whoever leaves before the two have met is not taken back', async () => {
  const { codeOf, forHer, forHim, here, ingrid, jonas, stop, there } = await ringEachOther()
  // Her own call rings for him.
  const [one, wire, place] = forHim.code < forHer.code ? [ingrid, here, forHim.code] : [jonas, there, forHer.code]
  // Whoever owns the common room has answered into the other one and is on the way back. That
  // second join is held, which leaves a moment in which to leave.
  const goBack = await wire.hold(`/${place}/join`, () =>
    Promise.all([ingrid.flows.answer(forHer, 'audio'), jonas.flows.answer(forHim, 'audio')]))
  one.flows.leave()
  await goBack()
  // Another look at the calls must not set off the return again.
  await one.calls.getState().refreshIncoming()
  expect(codeOf(one)).toBeUndefined()
  stop()
})

test('when only one of them answers, the other one stays where they are', async () => {
  const { codeOf, forHer, forHim, ingrid, jonas, stop } = await ringEachOther()
  await ingrid.flows.answer(forHer, 'audio')
  // She left her own room by answering, so her call to him is withdrawn before he has done
  // anything.
  await eventually(() => expect(jonas.calls.getState().incoming).toEqual([]))
  // He presses in the last moment.
  await jonas.flows.answer(forHim, 'audio')
  expect(jonas.calls.getState().error).toBe('Anropet er avsluttet.')
  // Both codes are that of his room: she came to him, and his late press moved nobody.
  expect([codeOf(ingrid), codeOf(jonas)]).toEqual([forHer.code, forHer.code])
  stop()
})

test.each([
  ['has answered another one', false],
  ['is answering another one', true],
])('a call that is placed late takes nobody along who %s by then', async (_who, isLate) => {
  const line = createWire(office.workspace, INGRID)
  const [ingrid, jonas, silje] = [await open(INGRID, { fetch: line.fetch }), await open(JONAS), await open(SILJE)]
  // He is already being rung, while she doesn't know yet that her call was placed.
  const placeLate = await line.hold('/mote/calls', () =>
    ingrid.flows.startMeeting(directWith(ingrid.chat, JONAS), 'audio'))
  await ringing(jonas)
  await silje.chat.getState().startDirect(INGRID)
  await silje.flows.startMeeting(silje.chat.getState().activeId!, 'audio')
  const call = await ringing(ingrid)
  const answer = () => ingrid.flows.answer(call, 'audio')
  const ring = () => ingrid.calls.getState().invite(call, ['marte.lien@solbakken.example'])
  if (isLate) {
    // Here her own call is confirmed while she is still on her way into the other meeting; in the
    // other case she is already there and rings somebody in.
    const joinLate = await line.hold('/join', answer)
    await placeLate()
    await joinLate()
  } else {
    await answer()
    await ring()
    await placeLate()
    // Who is rung into the meeting she is in goes on being rung.
    expect(ingrid.calls.getState().outgoing).toMatchObject({ code: call.code, over: false, rings: [{ state: 'ringing' }] })
  }
  // The overtaken call must be withdrawn as well, or he would be rung into a room where nobody
  // waits.
  await eventually(() => expect(jonas.calls.getState().incoming).toEqual([]))
  expect(ingrid.meetings.getState().active?.code).toBe(call.code)
  // Being overtaken is no failure, so no error is shown and nothing is left as starting.
  expect(ingrid.calls.getState()).toMatchObject({ starting: null, error: null })
  for (const one of [ingrid, jonas, silje]) one.stop()
})

test('nobody is heard in the app and on the workspace\'s own meeting page at once', async () => {
  const [ingrid, jonas] = [await open(INGRID), await open(JONAS)]
  await ingrid.meetings.getState().join('morgen01')
  await jonas.flows.startMeeting(directWith(jonas.chat, INGRID), 'audio')
  const call = await ringing(ingrid)
  // Refused once for each of the two answers below. When the app can't join, the workspace's own
  // page is tried instead, through the function given as the last argument.
  office.workspace.faults.add({ path: '/join', status: 503, times: 2 })
  await ingrid.flows.answer(call, 'audio', () => Promise.reject(new Error('Ingen side')))
  // The page didn't open either, so she must not lose the meeting that she is in.
  expect(ingrid.meetings.getState().active?.code).toBe('morgen01')
  await ingrid.flows.answer(call, 'audio', async () => true)
  // Once the page is open, the meeting in the app is left, and `onPage` remembers where she is.
  expect(ingrid.meetings.getState()).toMatchObject({ active: null, onPage: { code: call.code } })

  // The page closes for the next meeting, whose call rings on.
  await ingrid.flows.startMeeting(directWith(ingrid.chat, JONAS), 'audio')
  ingrid.flows.leavePage()
  // Leaving the page ends what belongs to the page. The call that she has placed since belongs to
  // another meeting and rings on.
  expect(ingrid.calls.getState().outgoing).toMatchObject({ over: false, rings: [{ state: 'ringing' }] })
  expect(ingrid.meetings.getState().onPage).toBeNull()
  ingrid.stop()
  jonas.stop()
})

test('whoever rings people in and has gone on by then leaves them in peace, and the next call rings on', async () => {
  const line = createWire(office.workspace, INGRID)
  const [ingrid, jonas, silje] = [await open(INGRID, { fetch: line.fetch }), await open(JONAS), await open(SILJE)]
  await ingrid.meetings.getState().join('morgen01')
  // The token tells one stay in a meeting from another, which the code can't do. The rest says
  // where people are rung into.
  const { join: { token }, ...meeting } = ingrid.meetings.getState().active!
  const goesOn = () => ingrid.meetings.getState().active?.join.token === token
  const ringLate = await line.hold('/ring', () => ingrid.calls.getState().invite(meeting, [SILJE], { goesOn }))
  await ringing(silje)
  // She goes on to another call before she hears that the first ring went out.
  await ingrid.flows.startMeeting(directWith(ingrid.chat, JONAS), 'audio')
  const { code } = await ringing(jonas)
  await ringLate()
  // `goesOn` is false when the answer comes, so the ring is taken back.
  await eventually(() => expect(silje.calls.getState().incoming).toEqual([]))
  await jonas.calls.getState().refreshIncoming()
  // Taking it back must hit the old meeting alone. The new call still rings, and it is still the
  // one she follows.
  expect(jonas.calls.getState().incoming).toMatchObject([{ code }])
  expect(ingrid.calls.getState().outgoing).toMatchObject({ code, over: false })
  for (const one of [ingrid, jonas, silje]) one.stop()
})

test('a call is over once the server says so, with or without a list of those who were rung', async () => {
  const { calls, chat, flows } = await open(INGRID)
  await flows.startMeeting(directWith(chat, JONAS), 'audio')
  const { code } = calls.getState().outgoing!
  const poll = (body: object) => {
    // Puts an answer of the test's choosing in place of the server's, for one question.
    office.workspace.faults.add({ path: `/calls/${code}`, method: 'GET', status: 200, body, times: 1 })
    return calls.getState().pollOutgoing()
  }
  // Something else than the workspace has answered.
  expect([await poll({}), calls.getState().outgoing!.rings.length]).toEqual([false, 1])
  // An empty answer says nothing about the call, so it went on above with its one ring. `ended`
  // closes it even where no list comes along, and the rings are emptied.
  expect([await poll({ status: 'ended' }), calls.getState().outgoing]).toMatchObject([true, { over: true, rings: [] }])
})

test('a group is rung without its guests', async () => {
  const { calls, chat, flows, stop } = await open('tariq.hussain@fjordfrakt.example')
  // Picks a group with exactly one guest, so that leaving the guest out shows in the number of
  // people rung.
  const group = chat.getState().conversations.find(({ guest_count: guests }) => guests === 1)!
  await flows.ring(group.conversation_id, 'audio')
  expect(calls.getState().error).toBeNull()
  expect(calls.getState().outgoing!.callees).toHaveLength(3)
  stop()
})

test('an unanswered call leaves one message, and rings again when it is asked to', async () => {
  const [ingrid, jonas] = [await open(INGRID), await open(JONAS)]
  const ref = directWith(ingrid.chat, JONAS)
  // The message arrives, and nobody hears of it.
  office.workspace.faults.add({ path: '/messages', method: 'POST', cut: true, times: 1 })
  await ingrid.flows.startMeeting(ref, 'audio')
  await jonas.calls.getState().decline(await ringing(jonas))
  const notices = async () => {
    await ingrid.chat.getState().openConversation(ref)
    // Fetches the thread anew, so that what is counted is what the server has and not what the app
    // still remembers.
    await ingrid.chat.getState().refreshThread()
    return ingrid.chat.getState().thread!.messages.filter(({ body }) => body?.startsWith('📞')).map(({ body }) => body)
  }
  await eventually(() => expect(ingrid.calls.getState().outgoing!.rings).toMatchObject([{ state: 'declined' }]))
  // Its answer was lost, so the message was sent again, and still it stands there once.
  await vi.waitFor(async () => expect(await notices()).toEqual(['📞 Tapt anrop — Jonas Berg svarte ikke.']))

  await ingrid.calls.getState().ringAgain()
  await ringing(jonas)
  ingrid.flows.leave()
  await eventually(() => expect(jonas.calls.getState().incoming).toEqual([]))
  // The second round went unanswered too, but it belongs to the same call and adds no message.
  expect(await notices()).toHaveLength(1)
  jonas.stop()
})

test('an answer from before a ring silences nothing, and one from before hanging up lets nothing ring on', async () => {
  const [here, there] = [createWire(office.workspace, INGRID), createWire(office.workspace, JONAS)]
  const [ingrid, jonas] = [await open(INGRID, { fetch: here.fetch }), await open(JONAS, { fetch: there.fetch })]
  // This answer was made before the ring and lists no call.
  const answerLate = await there.hold('/calls/incoming', jonas.calls.getState().refreshIncoming)
  await ingrid.flows.startMeeting(directWith(ingrid.chat, JONAS), 'audio')
  const { code } = await ringing(jonas)
  // It comes after the call was shown. Taking it as the newest state would silence a phone that is
  // still ringing.
  await answerLate()
  expect(jonas.calls.getState().incoming).toHaveLength(1)
  jonas.stop()

  // The opposite case: this answer still says that it rings, and it arrives after hanging up.
  const tellLate = await here.hold(`/calls/${code}`, ingrid.calls.getState().pollOutgoing)
  await ingrid.calls.getState().hangUp()
  await tellLate()
  expect(isOutgoingRinging(ingrid.calls.getState().outgoing, Date.now())).toBe(false)

  // Whoever leaves while the next ring is asked for isn't there to talk.
  const ringLate = await here.hold('/ring', ingrid.calls.getState().ringAgain)
  ingrid.flows.leave()
  await ringLate()
  // The ring did go out, so it isn't enough to forget it here; it has to be cancelled on the
  // server too.
  await eventually(() => expect(ingrid.calls.getState().outgoing).toMatchObject({ over: true, rings: [{ state: 'cancelled' }] }))
  ingrid.stop()
})

test('whoever cancels while the way into a meeting is asked for stays out of it', async () => {
  const line = createWire(office.workspace, INGRID)
  const { calls, flows, meetings } = await open(INGRID, { fetch: line.fetch })
  calls.setState({ error: 'Forbindelsen til møtet falt.' })
  meetings.getState().stage({ code: 'morgen01' })
  // It was about another meeting.
  expect(calls.getState().error).toBeNull()
  const answerLate = await line.hold('/join', () => flows.enter({}))
  meetings.getState().cancelPending()
  // The same code is staged again on purpose: comparing codes wouldn't show that the answer on its
  // way belongs to the attempt that was cancelled.
  meetings.getState().stage({ code: 'morgen01' })
  await answerLate()
  // The late answer neither joins nor uses up what is staged now. The person has to ask once more.
  expect(meetings.getState()).toMatchObject({ active: null, joining: false, pending: { code: 'morgen01' } })
  await flows.enter({})
  expect(meetings.getState()).toMatchObject({ active: { code: 'morgen01' }, pending: null })
})

test('the way into the next meeting outlives the last one, unless that covered it', async () => {
  const line = createWire(office.workspace, INGRID)
  const { flows, meetings } = await open(INGRID, { fetch: line.fetch })
  const { join_code: next } = await meetings.getState().create({ title: 'Neste' }, 'solbakken')
  const meetIn = async (place: 'here' | 'window') => {
    await meetings.getState().join('morgen01')
    // Sets the place by hand, since no desktop takes part here. In a window the old meeting leaves
    // the chat window free for the next one's entrance; `here` it covers it.
    meetings.setState({ place })
    meetings.getState().stage({ code: next, company: 'solbakken' })
  }
  await meetIn('window')
  office.workspace.faults.add({ path: '/join', status: 503, body: { error: 'Møtet svarer ikke.' }, times: 1 })
  await flows.enter({})
  flows.leave()
  // Waits until nothing is loading, so that the error is seen to outlast that as well.
  await eventually(() => expect(meetings.getState().loading).toBe(false))
  expect(meetings.getState()).toMatchObject({ active: null, pending: { code: next }, error: 'Møtet svarer ikke.' })

  await meetIn('window')
  const answerLate = await line.hold('/join', () => flows.enter({}))
  flows.leave()
  // The old meeting is gone, but the join for the next one is still under way and must not be
  // dropped with it.
  expect(meetings.getState()).toMatchObject({ active: null, pending: { code: next }, joining: true })
  await answerLate()
  expect(meetings.getState()).toMatchObject({ active: { code: next }, pending: null, joining: false })

  await meetIn('here')
  flows.leave()
  // The entrance lay hidden behind the meeting. Showing it after leaving would surprise somebody
  // who has just hung up.
  expect(meetings.getState()).toMatchObject({ active: null, pending: null })
})

test('a guest\'s link that leads to no meeting of the account goes to the browser', async () => {
  const { flows, meetings } = await open(INGRID)
  await meetings.getState().join('morgen01')
  const opened: string[] = []
  const enter = async (guestLink?: string) => {
    meetings.getState().stage({ code: 'ukjent01', guestLink })
    // The second argument takes the address that would go to the browser.
    await flows.enter({}, address => opened.push(address))
    return meetings.getState().pending
  }
  // Without a guest's link there is nowhere else to go: the entrance stays, the error is shown,
  // and the present meeting goes on.
  expect(await enter()).toMatchObject({ code: 'ukjent01' })
  expect(meetings.getState()).toMatchObject({ active: { code: 'morgen01' }, error: 'Møtet finnes ikke.' })
  // With a link the browser takes over, so nothing stays staged here.
  expect(await enter('https://x/mote/ukjent01#i=a')).toBeNull()
  expect(opened).toEqual(['https://x/mote/ukjent01#i=a'])
  // Nobody is heard in two meetings.
  expect(meetings.getState().active).toBeNull()
})

test('the message about a missed call in a secure conversation leaves encrypted', async () => {
  const device = await openDevice(office.workspace, INGRID)
  await openDevice(office.workspace, JONAS)
  const { engine: secure } = device.store.getState()
  const posted: string[] = []
  const wire = createWire(office.workspace, INGRID)
  const ingrid = await open(INGRID, {
    secure,
    fetch: async (url, init) => {
      if (init.method === 'POST' && url.includes('/messages')) posted.push(String(init.body))
      return wire.fetch(url, init)
    },
  })
  const jonas = await open(JONAS)
  await ingrid.chat.getState().startDirect(JONAS, undefined, { secure: true })
  await ingrid.flows.startMeeting(ingrid.chat.getState().activeId!, 'audio')
  await jonas.calls.getState().decline(await ringing(jonas))
  // Declining the call is what makes the caller's app write its message.
  await eventually(() => expect(posted).toHaveLength(1))
  expect(posted[0]).toContain('ciphertext')
  // The readable text would contain this word, so its absence shows that nothing was sent in the
  // clear beside the ciphertext.
  expect(posted[0]).not.toContain('anrop')
  jonas.stop()
})

test('a call for an account that is not open opens it, and meetings of the one before are left', async () => {
  // One chat store speaks for two accounts here, so the sender is taken from the cookie of each
  // request instead of being fixed for the whole store.
  const fetch: ChatWorld['fetch'] = (url, init) =>
    createTransport(office.workspace, (init.headers as Record<string, string>).Cookie!)(url, init)
  const [ofJonas, ofSilje] = [JONAS, SILJE].map(me => ({ ...sessionOf(me), cookie: me }))
  const chat = await office.signIn(JONAS, { fetch }, ofJonas)
  // The session taken up last is the open one, so the call below rings for the account in the
  // background.
  await chat.getState().adoptSession(ofSilje!)
  const { calls, flows, meetings } = meetingsOf(chat)
  const stop = calls.getState().watch(chat.getState().accounts)
  await meetings.getState().join('morgen01')
  expect(meetings.getState().active).toMatchObject({ company: 'solbakken' })

  const ingrid = await open(INGRID)
  await ingrid.flows.startMeeting(directWith(ingrid.chat, JONAS), 'video')
  await flows.answer(await ringing({ calls }), 'video')
  // Answering changed the account first. The call can be joined only as the person who was rung,
  // and the meeting of the other account is left behind.
  expect(chat.getState().me).toBe(JONAS)
  expect(meetings.getState().active?.code).toBe(ingrid.meetings.getState().active!.code)
  await chat.getState().switchAccount(1)
  // A meeting belongs to the account that joined it, so changing accounts leaves it.
  expect(meetings.getState().active).toBeNull()
  stop()
})

test('a group gets the link to its meeting, unless another conversation was opened meanwhile', async () => {
  const { calls, chat, flows, meetings } = await open(INGRID)
  const group = chat.getState().conversations.find(({ kind }) => kind === 'group')!.conversation_id
  await chat.getState().openConversation(group)
  const starting = flows.startMeeting(group, 'video')
  // Opened while the meeting is still being started, so the person no longer looks at the group
  // when it is ready.
  await chat.getState().openConversation(directWith(chat, JONAS))
  await starting
  expect(calls.getState().error).toBe('Samtalen er endret. Åpne møtet fra møteoversikten.')
  // Neither an entrance to the meeting nor a message with its link: both would now turn up in
  // front of the wrong conversation.
  expect([meetings.getState().pending, chat.getState().pending]).toEqual([null, []])

  await chat.getState().openConversation(group)
  await flows.startMeeting(group, 'video')
  // A group isn't rung like a single colleague. The meeting is staged for the person to enter, and
  // the others get the link.
  const { code } = meetings.getState().pending!
  await eventually(() => expect(chat.getState().thread!.messages.at(-1)!.body).toMatch(
    new RegExp(`^🎥 Møte startet — bli med her: https://.+/mote/${code}$`)))
})

test('whoever starts a call reads why it failed', async () => {
  const { calls, chat, flows } = await open(INGRID)
  await flows.ring('solbakken:borte' as ConversationRef, 'audio')
  // A conversation that doesn't exist ends in a text to read and not in a rejected promise.
  expect(calls.getState().error).toBe('Samtalen er ikke tilgjengelig')
  office.workspace.faults.add({ path: '/mote/calls', method: 'POST', status: 403, body: { error: 'company_mismatch' } })
  await flows.startMeeting(directWith(chat, JONAS), 'audio')
  // The server sends a bare code, which has to become a sentence before it is shown.
  expect(calls.getState().error).toMatch(/^Du er logget inn i et annet selskap/)
})

test('a guest comes back to the lobby once when the decision was refused, and never after it was taken', async () => {
  const { meetings } = await open(INGRID)
  const { join_code: code } = await meetings.getState().create({ title: 'Kake', guestPolicy: 'lobby' }, 'solbakken')
  await meetings.getState().join(code, 'solbakken')
  const ask = new Request(`${ENVIRONMENTS.stage}/mote/${code}/guests`, { method: 'POST', body: '{"name":"Kari"}' })
  // Not waited for, as the test has to go on and let the guest in while this request may still be
  // open.
  void office.workspace.fetch(ask)
  const lobby = () => meetings.getState().active!.lobby.map(guest => guest.display_name)
  // The guest's request is on its way, so the lobby is asked again until the name is there.
  await vi.waitFor(async () => {
    await meetings.getState().poll()
    expect(lobby()).toEqual(['Kari'])
  })
  const { guest_id: kari } = meetings.getState().active!.lobby[0]!

  office.workspace.faults.add({ path: '/guests/', status: 503, times: 1 })
  const refused = meetings.getState().decide(kari, 'admit')
  // Gone at once, before the server has answered, so that nobody decides twice about the same
  // guest.
  expect(lobby()).toEqual([])
  // Asked while the decision is open. If this answer still names the guest, that and the refusal
  // must not put her on the list twice.
  await meetings.getState().poll()
  await refused
  expect(lobby()).toEqual(['Kari'])
  expect(meetings.getState().error).toBeTruthy()

  // Asked before the decision, so the answer may still name the guest although she has been let in
  // by the time it is read.
  const early = meetings.getState().poll()
  await Promise.all([meetings.getState().decide(kari, 'admit'), early])
  expect(lobby()).toEqual([])
  await meetings.getState().poll()
  expect(lobby()).toEqual([])

  const link = await meetings.getState().mintInvite({ displayName: 'Ola', maxUses: 0 })
  expect(link).toMatch(`/mote/${code}#i=`)
  expect(meetings.getState().invites).toMatchObject([{ display_name: 'Ola' }])
  // Another meeting in the same window offers nothing of this one.
  await meetings.getState().join('morgen01')
  expect(meetings.getState()).toMatchObject({ invites: [], freshInvite: null })
})

test('an answer that was overtaken brings no guest back', () => {
  const lobby = createLobby()
  const kari = { guest_id: 'kari' }
  const early = lobby.ask()
  lobby.decide('kari')
  lobby.settle('kari', true)
  // The later question is answered first, with nobody waiting. The earlier one comes after it and
  // still names the guest, but it is out of date and changes nothing.
  expect([lobby.ask()([]), early([kari])]).toEqual([[], []])
})

const at = (seconds: number) => new Date(seconds * 1000).toISOString()
const call = (code: string, until?: string) => ({ code, company: 'a', caller_email: 'b', rings_until: until })

test('a settled call comes back only when it rings anew', () => {
  const shown = (until: string | undefined, settled: number | undefined, now = 5) =>
    unsettledCalls([call('x', until)], new Map(settled === undefined ? [] : [['x', settled * 1000]]), now * 1000).length
  // A call that rings until second 10 shows at second 5, unless it was settled with that same end.
  // An end at 11 is later than the settled 10, so it is a new ring and shows again. At second 10
  // itself the ringing is over.
  expect([shown(at(10), undefined), shown(at(10), 10), shown(at(11), 10), shown(at(10), undefined, 10)]).toEqual([1, 0, 1, 0])
  // A call without an end shows until it is settled. An end that can't be read counts as none.
  expect([shown(undefined, undefined), shown(undefined, 1), ringsUntil({ rings_until: 'snart' })]).toEqual([1, 0, null])
})

const rings = (...states: RingState[]) => states.map((state, index) => ({ callee_email: `${index}@x`, state }))

test.each<[string, RingRecord[], RingRecord[], boolean]>([
  ['the first code', rings('answered'), rings('answered'), true],
  ['where a third one has come', rings('answered', 'cancelled'), rings('answered', 'answered'), false],
])('two who have changed rooms meet in one of them: %s', (_why, mine, theirs, isMine) => {
  const [a, b] = [{ code: 'a', rings: mine }, { code: 'b', rings: theirs }]
  // Each side works this out for itself, so swapping the two must swap the answer. Otherwise both
  // would stay or both would move. The first code wins as long as no more people are in the other
  // room: a third one who answered in `b` outweighs the order of the codes.
  expect([isMeetingPlace(a, b), isMeetingPlace(b, a)]).toEqual([isMine, !isMine])
})

test('whoever was with me and calls back does not ring at the same time', () => {
  const account = sessionOf(INGRID)
  // The capital letter is deliberate: addresses are compared without regard to case. The call
  // begins at second 20, which is 20 000 ms.
  const theirs = { ...call('b'), account, caller_email: '0@X', created_at: at(20) }
  const mine = (change: Partial<OutgoingCall>): OutgoingCall => ({
    code: 'a', company: 'a', account, title: '', callees: [], withVideo: true, rings: rings('answered'), over: false, ...change,
  })
  const cases = [{}, { answeredAt: 21_000 }, { answeredAt: 19_000 }, { over: true }, { rings: [] }, { account: sessionOf(JONAS) }]
  // An answer at 21 000 came after their call began, so the two calls crossed. At 19 000 they had
  // already been with me and are calling back, which is a new call. A call that is over, has no
  // ring for them or belongs to another account crosses nothing.
  expect(cases.map(change => isMutual(mine(change), theirs))).toEqual([true, true, false, false, false, false])
})

test('people are rung in a company that all of them share, my own first', () => {
  const works = (email: string, ...companies: string[]) => companies.map(company_slug => ({ email, company_slug }))
  const directory = [...works('a@x', 'c', 'b', 'd'), ...works('B@x', 'd', 'b')]
  const shared = (callees: string[], current: string, mine: string[]) => sharedCompany(directory, callees, current, mine)
  // Both work in `b` and `d`. The current company comes first if all share it, even before my own.
  expect(shared(['a@x', 'b@x'], 'd', ['b'])).toBe('d')
  // The current `c` lacks one of the two, so my own companies are tried in their order: `c` fails
  // again, and `d` is the first that fits.
  expect(shared(['a@x', 'b@x'], 'c', ['c', 'd', 'b'])).toBe('d')
  expect(shared(['A@x', 'b@x'], '', [])).toBe('b')
  // Somebody who is in no company of the directory shares none with the others, and without
  // anybody to ring there is nothing to share. Both give an empty text, even though a current
  // company is known.
  expect([shared(['a@x', 'c@x'], 'b', ['b']), shared([], 'b', ['b'])]).toEqual(['', ''])
})
