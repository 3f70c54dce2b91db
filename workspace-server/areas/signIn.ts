/*
 * Registers the routes by which somebody proves who they are and gets a session. A password is
 * checked directly; a phone takes three steps: request a code, verify it for a one-time proof in a
 * cookie, then exchange that proof at the callback. Codes and proofs live in maps inside
 * signInRoutes, so they are lost when the process ends, while sessions are kept by the core.
 * Browsers receive the session as a cookie, the app receives it in the fragment of a link.
 */
import { createHash, randomBytes, randomInt, timingSafeEqual } from 'node:crypto'
import { getCookie, setCookie } from 'hono/cookie'
import type { App, Call, Core } from '../core/core.ts'
import { Refusal } from '../core/answers.ts'
import { readBody, text } from '../core/request.ts'
import { SESSION_COOKIE } from '../core/sessions.ts'
import { PHONE, type Person } from '../core/people.ts'
import { passwordMatches } from '../core/passwords.ts'
import { askToSignIn, handOff, loginForm, page } from './signInPage.ts'

/**
 * Browsers accept a cookie with the __Host- prefix only if it is Secure, has the path / and names
 * no domain. SECURE supplies the first two, so changing its path or secure flag would lose these
 * cookies.
 */
const CSRF_COOKIE = '__Host-authjs.csrf-token'
const PHONE_COOKIE = '__Host-zelto-phone'
const SECURE = { path: '/', secure: true, httpOnly: true, sameSite: 'Lax' } as const
/**
 * In seconds, as maxAge expects, while the code limits below are in milliseconds like the clock.
 */
const SESSION_SECONDS = 30 * 86_400
const CODE_LIFE_MS = 5 * 60_000
const CODE_PAUSE_MS = 30_000
const CODE_TRIES = 5

type Code = { code: string; sentAt: number; tries: number }

/** The calls that nobody is signed in for yet. `sendSms` is handed each text message in place of a phone network. */
export function signInRoutes(app: App, core: Core, sendSms: (phone: string, message: string) => void) {
  const { people, sessions, clock, db } = core
  // Keyed by phone, so a number has at most one valid code at a time.
  const codes = new Map<string, Code>()
  /** Who has shown that a phone is theirs, by the proof in their cookie. */
  const proofs = new Map<string, string>()

  // Creates the session and puts its token in the cookie of this answer. The caller must already
  // have established who the person is.
  const start = (c: Call, person: Person) => {
    const token = sessions.start(person.email)
    setCookie(c, SESSION_COOKIE, token, { ...SECURE, maxAge: SESSION_SECONDS })
    return token
  }
  // Gives null both for an unknown address and for a wrong password, so the callers answer the two
  // alike.
  const byPassword = (email: string, password: string) => {
    const person = people.find(email)
    return person && passwordMatches(db, person.email, password) ? person : null
  }

  app.get('/api/auth/csrf', c => {
    const csrfToken = randomBytes(24).toString('hex')
    setCookie(c, CSRF_COOKIE, csrfToken, SECURE)
    return c.json({ csrfToken })
  })

  app.post('/api/auth/callback/:provider', async c => {
    const form = await c.req.parseBody()
    const expected = getCookie(c, CSRF_COOKIE)
    // The same value must arrive in the cookie and in the form. A page on another site can make a
    // browser post a form, but cannot read the cookie to copy its value.
    if (!expected || !same(expected, text(form.csrfToken)))
      throw new Refusal(403, 'Innloggingen er utløpt. Prøv igjen.')
    const provider = c.req.param('provider')
    let person: Person | null = null
    if (provider === 'password') person = byPassword(text(form.email), text(form.password))
    if (provider === 'sms') {
      const proof = getCookie(c, PHONE_COOKIE) ?? ''
      const phone = proofs.get(proof)
      // A proof counts once: it is removed before the outcome is known, so a repeated callback
      // finds nothing.
      proofs.delete(proof)
      if (phone) person = personWithPhone(core, phone)
    }
    if (!person) return c.json({ url: `${text(form.callbackUrl)}?error=CredentialsSignin` }, 401)
    start(c, person)
    return c.json({ url: text(form.callbackUrl) })
  })

  app.get('/api/auth/session', c => {
    // A missing, unknown or ended session gives an empty object with status 200, not an error.
    const session = sessions.state(getCookie(c, SESSION_COOKIE))
    const person = session && !session.ended ? people.find(session.email) : null
    if (!person) return c.json({})
    // Somebody without a company gets no actorType at all, because spreading false adds nothing.
    const isStaff = people.companiesOf(person.email).length > 0
    return c.json({ user: { email: person.email, name: person.name }, ...(isStaff && { actorType: 'staff_user' }) })
  })

  app.post('/api/auth/portal/sms/request', async c => {
    const phone = text((await readBody(c)).phone)
    if (!PHONE.test(phone)) throw new Refusal(400, 'bad_phone')
    // Example: a code sent 10,000 ms ago leaves 30,000 - 10,000 = 20,000 ms, answered as 20
    // seconds. With no earlier code the sum is -Infinity, which never blocks.
    const wait = (codes.get(phone)?.sentAt ?? -Infinity) + CODE_PAUSE_MS - clock.now()
    if (wait > 0) throw new Refusal(429, 'rate_limited', { retry_after: Math.ceil(wait / 1000) })
    // Padding keeps leading zeros: 42 becomes 000042.
    const code = String(randomInt(1_000_000)).padStart(6, '0')
    // Replaces an earlier code, which stops working, and starts the count of tries again. Unknown
    // numbers get an entry as well, so that the pause applies to them in the same way.
    codes.set(phone, { code, sentAt: clock.now(), tries: 0 })
    // A number that nobody here has gets the same answer: it tells nothing about who works here.
    if (personWithPhone(core, phone)) sendSms(phone, `${code} er koden din til Zelto.`)
    return c.json({ sent: true })
  })

  app.post('/api/auth/portal/sms/verify', async c => {
    const body = await readBody(c)
    const phone = text(body.phone)
    const known = codes.get(phone)
    if (known && known.tries >= CODE_TRIES) throw new Refusal(429, 'rate_limited', { retry_after: 60 })
    // Counted before the comparison, so five attempts are compared and the sixth gets 429 even
    // with the right code.
    if (known) known.tries += 1
    // At exactly 300,000 ms the code is already too old. A missing, old or wrong code gives the
    // same refusal.
    const valid = known && clock.now() - known.sentAt < CODE_LIFE_MS && same(known.code, text(body.code))
    if (!valid || !personWithPhone(core, phone)) throw new Refusal(400, 'bad_code')
    // A code that worked is used up; from here on the proof stands for the phone.
    codes.delete(phone)
    const proof = randomBytes(24).toString('hex')
    proofs.set(proof, phone)
    setCookie(c, PHONE_COOKIE, proof, { ...SECURE, maxAge: 300 })
    return c.json({ verified: true })
  })

  /** A client that was told 401 asks here whether its sign-in still counts. */
  app.post('/api/app-login/refresh', c => {
    const token = getCookie(c, SESSION_COOKIE)
    const session = sessions.state(token)
    if (!token || !session) return c.json({ error: 'Du er ikke logget inn.' }, 401)
    // A live session keeps its token. Of the ended ones only 'expired' reaches the renewal below;
    // any other ending is reported with its reason.
    if (!session.ended) return c.json({ alive: true })
    if (session.ended !== 'expired') return c.json({ error: 'Du er logget ut.', reason: session.ended }, 401)
    return c.json({ token: sessions.renew(token), cookieName: SESSION_COOKIE })
  })

  // Where the app sends people who sign in with their browser: the page ends by handing the session to the app.
  app.get('/app-login', c => page(c, loginForm(text(c.req.query('state')), '')))
  app.post('/app-login', async c => {
    const form = await c.req.parseBody()
    const state = text(form.state)
    const person = byPassword(text(form.email), text(form.password))
    if (!person) return page(c, loginForm(state, 'Feil e-post eller passord.'), 401)
    // Starts a session without setting a cookie: the token goes to the app, not to this browser.
    // It sits in the fragment, which browsers do not send to servers, and URLSearchParams encodes
    // a state with special characters.
    const fragment = new URLSearchParams({ t: sessions.start(person.email), n: SESSION_COOKIE, s: state })
    return page(c, handOff(person.name, `vaduzuzev://auth#${fragment}`))
  })
  // For the pages of the web that belong to somebody.
  app.post('/web-login', async c => {
    const form = await c.req.parseBody()
    // It leads to a page of ours and nowhere else. Browsers leave out tabs and line breaks, and "//" begins another host.
    const back = /^\/(?![/\\])[^\t\r\n]*$/.test(text(form.back)) ? text(form.back) : '/'
    const person = byPassword(text(form.email), text(form.password))
    // The checked target goes back into the form, so a second attempt still leads to the same
    // page.
    if (!person) return askToSignIn(c, 'Feil e-post eller passord.', back)
    start(c, person)
    // 303 makes the browser fetch the target with GET instead of posting the password again.
    return c.redirect(back, 303)
  })
}

function personWithPhone({ db }: Core, phone: string): Person | null {
  return db.get<Person>('SELECT * FROM people WHERE phone = ?', phone) ?? null
}

/**
 * timingSafeEqual throws when its inputs differ in length. The SHA-256 digests are 32 bytes each,
 * so values of any length can be compared, in a time that doesn't show where they differ.
 */
function same(one: string, other: string): boolean {
  const digest = (value: string) => createHash('sha256').update(value).digest()
  return timingSafeEqual(digest(one), digest(other))
}
