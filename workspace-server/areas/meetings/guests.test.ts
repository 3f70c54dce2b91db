/*
 * Drives guest entry over HTTP, with Ingrid as host, Jonas as a colleague without the host's
 * rights, and `knock` playing people without an account. Each test starts with a new workspace and
 * a lobby room. The variable `room` is shared: `newRoom` replaces it, and `path` and `knock` read
 * it when called, so they follow the latest room. A knock keeps its answer open, and a test reads
 * it event by event with `hears`.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { ENVIRONMENTS } from '../../../common/settings.ts'
import type { MediaEvent } from '../../core/media.ts'
import { callAs } from '../../testing/caller.ts'
import { createWorkspace, type Workspace } from '../../workspace.ts'

let workspace: Workspace
let room: string
const as = (name: string) => callAs(workspace, name)
const path = (what = '') => `/mote/rooms/${room}${what}?company=solbakken`
const newRoom = async (guest_policy: string) => {
  room = (await as('Ingrid')('/mote/rooms?company=solbakken', { guest_policy })).room.join_code
}
beforeEach(async () => {
  workspace = createWorkspace()
  await newRoom('lobby')
})
afterEach(() => workspace.close())

/** Somebody without an account asks to come in; `hears` is the next line of the answer. */
async function knock(name: string, secret?: string) {
  const leaving = new AbortController()
  const response = await workspace.fetch(
    new Request(`${ENVIRONMENTS.stage}/mote/${room}/guests`, {
      method: 'POST',
      body: JSON.stringify({ name, secret }),
      signal: leaving.signal,
    }),
  )
  const reader = response.body!.getReader()
  return {
    // Parses one chunk as one whole event, so it relies on every line arriving as a chunk of its
    // own. A stream that has ended gives null, one that was broken off rejects.
    hears: async () => {
      const { value } = await reader.read()
      return value ? JSON.parse(new TextDecoder().decode(value)) : null
    },
    leaves: () => reader.cancel(),
  }
}
const lobby = async (name = 'Ingrid') => (await as(name)(path())).lobby

test('a guest waits until the host decides, and only the host sees them', async () => {
  // The knocks are awaited one after another, so the lobby, which keeps the order of arrival,
  // lists Vilde, Gunnar and Berit in turn.
  const [vilde, gunnar, berit] = [await knock('Vilde'), await knock('Gunnar'), await knock('Berit')]
  expect(await vilde.hears()).toEqual({ event: 'waiting' })
  const [first, second, third] = await lobby()
  expect(first).toEqual({ guest_id: first.guest_id, display_name: 'Vilde', email: null })
  expect(await lobby('Jonas')).toEqual([])
  const decide = (name: string, guest: any, decision: string) =>
    as(name)(path(`/guests/${guest.guest_id}`), { decision })
  // The refused attempt must leave Vilde waiting, or the host's decision after it would find
  // nobody.
  expect(await decide('Jonas', first, 'admit')).toMatchObject({ status: 403 })
  await decide('Ingrid', first, 'admit')
  const { event, token } = await vilde.hears()
  expect([event, workspace.core.media.seatOf(token)]).toEqual([
    'admitted',
    { room, identity: `g:${first.guest_id}`, name: 'Vilde' },
  ])
  await decide('Ingrid', second, 'deny')
  // Gunnar hasn't read his first line yet; this takes the 'waiting' out of the way.
  await gunnar.hears()
  expect(await gunnar.hears()).toEqual({ event: 'denied' })
  await berit.leaves()
  expect(await decide('Ingrid', third, 'admit')).toMatchObject({ status: 404, error: 'Gjesten har gått.' })
  expect(await lobby()).toEqual([])

  const late = await knock('Sen')
  await late.hears()
  await as('Ingrid')(path('/end'), {})
  expect(await late.hears()).toEqual({ event: 'ended' })

  await newRoom('lobby')
  const left = await knock('Igjen')
  await left.hears()
  // Closing must break the stream with an error and not end it quietly, which would read as null.
  // `afterEach` closes the same workspace a second time.
  workspace.close()
  await expect(left.hears()).rejects.toThrow('closed')
})

test('a guest who waited since before the meeting doesn\'t begin it anew', async () => {
  // The room is planned and not yet open when Vilde knocks, so her request holds a room from
  // before the opening. Admitting her has to read the room afresh.
  const { clock } = workspace.core
  const plan = { guest_policy: 'lobby', scheduled_start: clock.iso() }
  room = (await as('Ingrid')('/mote/rooms?company=solbakken', plan)).room.join_code
  const vilde = await knock('Vilde')
  await vilde.hears()
  const opened = (await as('Ingrid')(path('/join'), {})).room.opened_at
  // A minute passes so that a second opening would write another `opened_at` and be noticed.
  clock.advance(60_000)
  const [guest] = await lobby()
  await as('Ingrid')(path(`/guests/${guest.guest_id}`), { decision: 'admit' })
  expect(await vilde.hears()).toMatchObject({ event: 'admitted' })
  expect((await as('Ingrid')(path())).room.opened_at).toBe(opened)
})

test('a link leads one guest past the lobby, until it is used, withdrawn or too old', async () => {
  const mint = (more: object = {}) => as('Ingrid')(path('/invites'), { display_name: 'Vilde', ...more })
  // The secret stands behind '#i=' in the link and goes into the body of the knock. Such an answer
  // is a single event, with no 'waiting' before it.
  const follow = async ({ path: link }: { path: string }) => (await knock('Vilde', link.split('#i=')[1])).hears()
  expect(await as('Jonas')(path('/invites'), {})).toMatchObject({ status: 403 })
  const once = await mint()
  expect(await follow(once)).toMatchObject({ event: 'admitted' })
  expect(await follow(once)).toMatchObject({ error: 'Lenka er brukt opp.' })
  // Zero means no limit on uses, so the same link works twice.
  const withdrawn = await mint({ max_uses: 0 })
  expect(await follow(withdrawn)).toMatchObject({ event: 'admitted' })
  expect(await follow(withdrawn)).toMatchObject({ event: 'admitted' })
  await as('Ingrid')(path(`/invites/${withdrawn.invite.invite_id}/revoke`), {})
  expect(await follow(withdrawn)).toMatchObject({ error: 'Lenka er trukket tilbake.' })
  const old = await mint({ expires_in_hours: 1 })
  // One hour is the whole lifetime of the link, and a link counts as too old from the very moment
  // it expires.
  workspace.core.clock.advance(3_600_000)
  expect(await follow(old)).toMatchObject({ error: 'Lenka er utløpt.' })

  const { invites } = await as('Ingrid')(path('/invites'))
  // Newest first: the expired link, the withdrawn one, the one for a single use. Refused attempts
  // aren't counted, so the expired link stays at 0 and the single one at 1.
  expect(invites.map((invite: any) => [invite.used_count, invite.max_uses, Boolean(invite.revoked_at)])).toEqual([
    [0, 1, false],
    [2, 0, true],
    [1, 1, false],
  ])
  expect(JSON.stringify(invites)).not.toContain(withdrawn.path.split('#i=')[1])
})

test.each([
  ['open', { event: 'admitted' }],
  ['closed', { error: 'Møtet er ikke åpent for gjester.' }],
])('guests of a meeting that is %s are answered at once', async (policy, answer) => {
  await newRoom(policy)
  expect(await (await knock('Vilde')).hears()).toMatchObject(answer)
})

test('the transcriber comes and goes as asked, and writes down whoever speaks', async () => {
  const { core } = workspace
  const captions: Extract<MediaEvent, { kind: 'caption' }>[] = []
  core.media.listen(event => {
    if (event.kind === 'caption') captions.push(event)
  })
  // Stands in for speech recognition with one utterance, first as a preliminary text and then as
  // the final one.
  core.transcriber = function* () {
    yield { text: 'Hei', final: false }
    yield { text: 'Hei alle', final: true }
  }
  const isThere = () => core.media.people(room).some(({ identity }) => identity === 'a:nuvra-transcriber')
  const transcript = async (on: boolean) => (await as('Jonas')(path('/transcript'), { on })).transcript
  core.media.spoke(room, 'u:jonas')
  expect(await transcript(true)).toEqual({ policy: 'live', state: 'requested' })
  // The request is answered before the transcriber has arrived, hence 'requested' above and the
  // polling here. Turning it off needs no polling, since it is gone by the time of the answer.
  await expect.poll(isThere, { timeout: 10_000 }).toBe(true)
  core.media.spoke(room, 'u:jonas')
  core.media.spoke(room, 'u:jonas')
  await expect.poll(() => captions.map(({ speaker, caption }) => [speaker, caption.text, caption.final])).toEqual([
    ['u:jonas', 'Hei', false],
    ['u:jonas', 'Hei alle', true],
  ])
  // The shared id tells that the final text belongs to the preliminary one.
  expect(captions[0]!.caption.id).toBe(captions[1]!.caption.id)
  expect(await transcript(false)).toEqual({ policy: 'off', state: null })
  expect(isThere()).toBe(false)
  expect(await as('Ingrid')('/mote/rooms/ruter001/transcript?company=fjordfrakt', { on: true })).toMatchObject({
    status: 403,
    error: 'Teksting er ikke slått på for dette selskapet.',
  })
})
