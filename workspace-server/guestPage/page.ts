/** The ways into a meeting: by its link alone, and signed in from the app, which has its own address for that. */
import { button, element, show } from './elements.ts'
import type { Seat } from './meeting.ts'

const query = new URLSearchParams(location.search)
const fromApp = location.pathname === '/s/mote'
/**
 * In a link the code is the third part: `/mote/abc1` splits into '', 'mote' and 'abc1'. If it is
 * missing, the code is an empty string.
 */
const code = fromApp ? (query.get('code') ?? '') : (location.pathname.split('/')[2] ?? '')
/** A link for one guest leads past the lobby. */
const secret = new URLSearchParams(location.hash.slice(1)).get('i')
/** Whoever reloads the page keeps their seat, since such a link can't be used twice. */
const SEAT = `seat:${code}`

type Answer =
  | { event: 'waiting' | 'denied' | 'ended' }
  | { event: 'admitted'; token: string; livekit_url: string }

type Room = { join_code: string; title: string | null; status: string }

let title = 'Møte'

// Has to stand below the constants and `title`, which `start` uses at once. The functions further
// down are hoisted and can be called already.
await start()

async function start() {
  if (fromApp && !code) return listRooms()
  const room = await ask<{ title: string }>(`/mote/${code}/room`)
  if ('error' in room) return tell(room.error)
  title = room.title
  document.title = `${title} – Zelto`

  if (fromApp) return joinAsColleague()
  const seat = sessionStorage.getItem(SEAT)
  // A kept seat goes before everything else, so whoever reloads is neither asked for a name nor
  // has to wait for the host again.
  if (seat) return offer('Bli med igjen', () => enter(JSON.parse(seat) as Seat))
  const { user } = (await (await fetch('/api/auth/session')).json()) as { user?: { name: string } }
  if (user) offer(`Bli med som ${user.name}`, joinAsColleague)
  else askForName()
}

async function joinAsColleague() {
  // The empty body is there to make this a POST; see `ask`.
  const join = await ask<Seat>(`/api/mote/rooms/${code}/join`, {})
  if (!('error' in join)) await enter(join)
  else if (fromApp) tell(join.error)
  // Somebody of another company is a guest here.
  else askForName()
}

/** The meetings that go on now in the person's companies, or in the one that the address names. */
async function listRooms() {
  const client = query.get('client')
  const { companies } = (await (await fetch('/api/companies')).json()) as { companies: { slug: string }[] }
  const slugs = client ? [client] : companies.map(company => company.slug)
  // A company that answers with an error just drops out of the list, but one request that fails
  // altogether fails them all.
  const answers = await Promise.all(slugs.map(slug => ask<{ rooms: Room[] }>(`/api/mote/rooms?company=${slug}`)))
  const rooms = answers.flatMap(answer => ('error' in answer ? [] : answer.rooms)).filter(room => room.status === 'open')
  // Loads this page again with a code, and `start` then goes on to join.
  const go = ({ join_code }: Room) => location.assign(`/s/mote?code=${join_code}`)
  tell(
    rooms.length === 0 ? 'Ingen møter er i gang.' : 'Møter som er i gang',
    ...rooms.map(room => button(room.title ?? 'Møte', '', () => go(room))),
  )
}

function askForName(problem = '', typed = '') {
  const name = element('input')
  name.value = typed
  name.required = true
  name.maxLength = 80
  name.autocomplete = 'name'
  const send = element('button', { className: 'primary', text: secret ? 'Bli med' : 'Be om å bli med' })
  const form = element(
    'form',
    { className: 'card' },
    element('h1', { text: title }),
    element('label', { text: 'Navnet ditt' }, name),
    element('p', { text: problem, role: 'alert' }),
    send,
  )
  form.addEventListener('submit', event => {
    // Otherwise the browser would send the form itself and load the page anew.
    event.preventDefault()
    send.disabled = true
    // `knock` lasts until the meeting is left, so a failure anywhere along the way ends here, with
    // the name still filled in.
    knock(name.value).catch(() => askForName('Fikk ikke kontakt med møtet. Prøv igjen.', name.value))
  })
  show(form)
  name.focus()
}

/** Asks to come in, and listens until the host has decided. */
async function knock(name: string) {
  // `secret` is null for a link without one.
  const response = await fetch(`/mote/${code}/guests`, { method: 'POST', body: JSON.stringify({ name, secret }) })
  if (!response.ok) return askForName(((await response.json()) as { error: string }).error, name)
  let rest = ''
  // The answer stays open while the host decides, and brings one JSON object per line. A chunk may
  // end in the middle of a line.
  for await (const chunk of response.body!.pipeThrough(new TextDecoderStream())) {
    const lines = (rest + chunk).split('\n')
    // The last part is unfinished or empty. After `{"event":"wai` all of it waits in `rest`;
    // `ting"}` with a line break completes the line and leaves an empty string.
    rest = lines.pop()!
    for (const line of lines) if (line) await hear(JSON.parse(line) as Answer)
  }
  // The last line may come without a line break.
  if (rest) await hear(JSON.parse(rest) as Answer)
}

async function hear(answer: Answer) {
  switch (answer.event) {
    case 'waiting':
      return tell('Verten slipper deg inn. Vent litt, og la siden stå åpen.')
    case 'denied':
      return tell('Verten slapp deg ikke inn.')
    case 'ended':
      return tell('Møtet er avsluttet.')
    case 'admitted':
      return enter(answer)
  }
}

async function enter({ token, livekit_url }: Seat) {
  // Takes only these two fields, since an admitted `Answer` carries its `event` as well.
  const seat = { token, livekit_url }
  // Kept before connecting, so that a reload at any moment of the meeting finds it.
  sessionStorage.setItem(SEAT, JSON.stringify(seat))
  tell('Kobler til …')
  // Loaded only here, so the media client isn't needed by those who are still waiting or choosing
  // a meeting.
  const { joinMeeting } = await import('./meeting.ts')
  // `svar=lyd` in the address means joining without a camera.
  const goodbye = await joinMeeting(seat, { camera: query.get('svar') !== 'lyd' })
  if (goodbye.seatIsGone) sessionStorage.removeItem(SEAT)
  tell(goodbye.text, ...(goodbye.seatIsGone ? [] : [button('Bli med igjen', 'primary', () => void enter(seat))]))
}

function offer(text: string, press: () => Promise<void>) {
  const join = button(text, 'primary', () => {
    // Keeps a second press from joining twice; the next screen replaces the button.
    join.disabled = true
    press().catch(() => tell('Fikk ikke kontakt med møtet. Last siden på nytt.'))
  })
  show(element('div', { className: 'card' }, element('h1', { text: title }), join))
  join.focus()
}

function tell(text: string, ...more: Node[]) {
  const status = element('p', { text, role: 'status' })
  show(element('div', { className: 'card' }, element('h1', { text: title }), status, ...more))
}

/**
 * The HTTP status isn't looked at: refusals are told apart by an `error` in the body, which
 * callers check for. It rejects when the request fails or the answer isn't JSON. Any body, even
 * `{}`, makes a POST, and none makes a GET.
 */
async function ask<Result>(path: string, body?: object): Promise<Result | { error: string }> {
  const response = await fetch(path, body && { method: 'POST', body: JSON.stringify(body) })
  return (await response.json()) as Result | { error: string }
}
