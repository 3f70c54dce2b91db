import { expect, test } from 'vitest'
import { createInCall, type InCall } from './inCall.ts'
import { transcriptText } from './captions.ts'
import { decodeMeetingSignal, meetingReactionEmoji } from './signals.ts'

const bytes = (value: unknown) => new TextEncoder().encode(JSON.stringify(value))

/** People in one room, the first of them the host. What is sent arrives at once; timers run with `settle`. */
function room(...names: string[]) {
  const seats = new Map<string, InCall>()
  const muted: string[] = []
  /** Their line is gone, and nobody has noticed. */
  const cutOff = new Set<string>()
  let timers: { at: number; run: () => void }[] = []
  let now = 0
  const enter = (name: string) => {
    const me = { identity: name, name: name.toUpperCase() }
    const call = createInCall({
      me: () => me,
      host: () => names[0]!,
      onAskedToMute: () => muted.push(name),
      async publish(frame, to) {
        for (const [other, seat] of seats) {
          const isReached = other !== name && !cutOff.has(name) && !cutOff.has(other)
          if (isReached && (!to || to === other)) seat.onFrame(frame, me)
        }
        return true
      },
      clock: {
        now: () => now,
        setTimeout: (run, ms) => timers.push({ at: now + ms, run }),
        clearTimeout: () => {},
      },
    })
    seats.set(name, call)
    call.greet()
    return call
  }
  return {
    muted,
    cutOff,
    enter,
    pass: (ms: number) => void (now += ms),
    leave(name: string) {
      seats.delete(name)
      for (const seat of seats.values()) seat.onParticipantLeft(name)
    },
    settle() {
      while (timers.length > 0) {
        timers.sort((a, b) => a.at - b.at)
        const next = timers.shift()!
        now = next.at
        next.run()
      }
      timers = []
    },
    people: names.map(enter),
  }
}

test('everybody sees the same queue of hands, also who comes late or comes back', () => {
  const { people: [anna, bo, cai], enter, leave, settle } = room('anna', 'bo', 'cai')
  settle()
  for (const one of [bo!, cai!, anna!]) one.toggleHand()
  const dina = enter('dina')
  settle()
  for (const one of [anna!, bo!, cai!, dina]) expect(one.getState().hands).toEqual(['bo', 'cai', 'anna'])

  // Bo's connection breaks: the others see him go and come, and he sees the same of them.
  leave('bo')
  for (const other of ['anna', 'cai', 'dina']) bo!.onParticipantLeft(other)
  const again = enter('bo')
  settle()
  expect([anna!, again].map(one => one.getState().hands)).toEqual([['cai', 'anna'], ['cai', 'anna']])
})

test('a hand that goes up before the room is reached is up once, under its own name', async () => {
  let identity = ''
  const call = createInCall({
    publish: async () => false, me: () => ({ identity, name: 'Bo' }), host: () => 'anna', onAskedToMute: () => {},
  })
  expect(await call.toggleHand()).toBe(true)
  identity = 'bo'
  call.greet()
  expect(call.getState().hands).toEqual(['bo'])
})

test('a hand that is up comes back last after a broken connection, for all', () => {
  const { people: [anna, bo], settle } = room('anna', 'bo')
  settle()
  bo!.toggleHand()
  anna!.toggleHand()
  anna!.onParticipantLeft('bo')
  bo!.onParticipantLeft('anna')
  bo!.greet()
  settle()
  for (const one of [anna!, bo!]) expect(one.getState().hands).toEqual(['anna', 'bo'])
})

test('only the host can ask for silence or say that the meeting is recorded', () => {
  const { people: [anna, bo, cai], muted } = room('anna', 'bo', 'cai')
  bo!.askToMute('cai')
  cai!.onFrame(bytes({ t: 'rec', on: true }), { identity: 'bo', name: 'Bo' })
  expect([muted, cai!.getState().recording]).toEqual([[], false])
  anna!.askToMute('cai')
  cai!.onFrame(bytes({ t: 'rec', on: true }), { identity: 'anna', name: 'Anna' })
  expect([muted, cai!.getState().recording]).toEqual([['cai'], true])
})

test('a chat line counts once as unread, and reactions fade', () => {
  const { people: [anna, bo] } = room('anna', 'bo')
  void bo!.sendChat('  Hei  ')
  void bo!.sendChat('   ')
  const line = { t: 'chat', id: 'x', text: 'Igjen' }
  for (let count = 0; count < 2; count++) anna!.onFrame(bytes(line), { identity: 'bo', name: 'Bo' })
  expect(anna!.getState()).toMatchObject({ unread: 2, chat: [{ text: 'Hei', senderName: 'BO', mine: false }, { text: 'Igjen' }] })
  expect(bo!.getState()).toMatchObject({ unread: 0, chat: [{ mine: true }] })
  anna!.setChatOpen(true)
  void bo!.sendChat('Der')
  expect(anna!.getState().unread).toBe(0)
  bo!.react('🎉')
  anna!.prune(3999)
  expect(anna!.getState().reactions).toHaveLength(1)
  anna!.prune(4000)
  expect(anna!.getState().reactions).toEqual([])
})

test('what could not be sent does not stay among what was', async () => {
  let answers = [true, true, false, true]
  const call = createInCall({
    publish: async () => answers.shift()!, me: () => ({ identity: 'bo', name: 'Bo' }), host: () => 'anna',
    onAskedToMute: () => {},
  })
  call.greet()
  expect(await Promise.all(['Hei', 'Hører dere?', 'Hallo'].map(call.sendChat))).toEqual([true, false, true])
  expect(call.getState().chat.map(({ text }) => text)).toEqual(['Hei', 'Hallo'])

  answers = [false, true, false]
  expect(await Promise.all([call.react('🎉'), call.react('👍'), call.askToMute('anna')])).toEqual([false, true, false])
  expect(call.getState().reactions.map(({ emoji }) => emoji)).toEqual(['👍'])

  answers = [false, true, false]
  expect([await call.toggleHand(), call.getState().hands]).toEqual([false, []])
  expect([await call.toggleHand(), call.getState().hands]).toEqual([true, ['bo']])
  expect([await call.toggleHand(), call.getState().hands]).toEqual([false, ['bo']])
})

test('what was written into a line that had gone arrives once, when it is back', () => {
  const { people: [anna, bo, cai], cutOff, enter, pass, settle } = room('anna', 'bo', 'cai')
  settle()
  const read = (one: InCall) => one.getState().chat.map(({ text }) => text)
  void bo!.sendChat('Hei')
  for (const name of ['bo', 'cai']) cutOff.add(name)
  void bo!.sendChat('Hører dere meg?')
  pass(30_000)
  const dina = enter('dina')
  settle()
  cutOff.delete('bo')
  bo!.greet()
  settle()
  expect([read(anna!), read(cai!)]).toEqual([['Hei', 'Hører dere meg?'], ['Hei']])
  cutOff.delete('cai')
  cai!.greet()
  settle()
  for (const one of [anna!, bo!, cai!]) expect(read(one)).toEqual(['Hei', 'Hører dere meg?'])

  // Whoever has come since wasn't meant to read it.
  const elin = enter('elin')
  settle()
  expect([read(dina), read(elin)]).toEqual([[], []])
})

test('a pin follows presses, and goes with the person', () => {
  const { people: [anna] } = room('anna', 'bo')
  const look = () => [anna!.getState().layout, anna!.getState().pinned]
  anna!.togglePin('bo')
  expect(look()).toEqual(['spotlight', 'bo'])
  anna!.togglePin('bo')
  expect(look()).toEqual(['grid', null])
  anna!.togglePin('bo')
  anna!.onParticipantLeft('bo')
  expect(look()).toEqual(['spotlight', null])
  anna!.togglePin('')
  expect(look()).toEqual(['grid', null])
})

test.each([
  [{ t: 'chat', id: 'a', text: 'x'.repeat(2500), more: 1 }, { t: 'chat', id: 'a', text: 'x'.repeat(2000) }],
  [{ t: 'chat', id: '', text: 'x' }, null],
  [{ t: 'chat', id: 'a', text: '   ' }, null],
  [{ t: 'react', emoji: meetingReactionEmoji[5] }, { t: 'react', emoji: '❤️' }],
  [{ t: 'react', emoji: '💩' }, null],
  [{ t: 'hand', up: 'true' }, null],
  [{ t: 'rec' }, null],
  [{ t: 'mute', up: true }, { t: 'mute' }],
  [{ t: 'dance' }, null],
  [[], null],
])('%j is read as %j', (sent, read) => expect(decodeMeetingSignal(bytes(sent))).toEqual(read))

test('captions change in their place and become one line for each turn', () => {
  const { people: [anna] } = room('anna')
  const say = (id: string, text: string, speaker: string, final = true) =>
    anna!.onTranscription([{ id, text, final }], { identity: speaker, name: speaker })
  say('1', 'Da er', 'Bo', false)
  say('2', ' Fint! ', 'Cai')
  say('1', 'Da er vi i gang.', 'Bo')
  say('3', ' ', 'Bo')
  say('4', 'Hva nå?', 'Cai')
  expect(transcriptText(anna!.getState().captions)).toBe('Bo: Da er vi i gang.\nCai: Fint! Hva nå?')
})
