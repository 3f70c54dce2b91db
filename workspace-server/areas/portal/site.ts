/** The partner's portal, on hosts of its own. It knows nothing of the workspace's sessions. */
import { createHash } from 'node:crypto'
import { Hono, type Context } from 'hono'
import { deleteCookie, getCookie, setCookie } from 'hono/cookie'
import { html } from 'hono/html'
import { LINK_SCHEME, PORTAL_ORIGINS } from '../../../common/settings.ts'
import type { Core } from '../../core/core.ts'
import { hashOf, newSecret } from '../../core/secrets.ts'
import { CUSTOMER, newPortalCode } from './portal.ts'

/**
 * The name must be the same where the cookie is set, read and deleted, so all three use this
 * constant.
 */
const COOKIE = 'portal-session'
const TOKEN = /^[\w-]{43}$/
/**
 * An environment without a portal has null here.
 */
const ORIGINS = Object.values(PORTAL_ORIGINS).filter(origin => origin !== null)

/**
 * Compares the whole origin, so scheme, host and port must all agree; a path makes no difference.
 * `url` must be absolute, or `new URL` throws.
 */
export const isPortalAddress = (url: string) => ORIGINS.includes(new URL(url).origin)

/**
 * Fixed text, the same for each login; `i dag` and `i morgen` don't follow the clock.
 */
const PARCELS = [
  { what: 'Mel, 40 sekker', where: 'Lastet i Molde', when: 'i morgen kl. 06–08' },
  { what: 'Kjølevarer til kafeen', where: 'På vei fra Ålesund', when: 'i dag kl. 14–16' },
  { what: 'Ny eltemaskin', where: 'Hos toll i Oslo', when: 'torsdag' },
]

/**
 * A login begins with a code, made either by the workspace's grant route or by `/skrivebord` here.
 * The exchange turns the code into a row in `portal_sessions` and a cookie, and `visitor` leads
 * from the cookie back to the row. The site shares the workspace's database, but reads only the
 * portal's own tables.
 */
export function createPortalSite(core: Core): Hono {
  const { db, clock } = core
  const site = new Hono()

  // Sessions are stored under the hash of their token, so the cookie is hashed before the lookup.
  // What a missing session means is up to the caller: `/api/auth/me` answers 401, and the chat
  // routes redirect to the front page.
  const visitor = (c: Context) =>
    db.get<{ email: string }>('SELECT email FROM portal_sessions WHERE token_hash = ?', hashOf(getCookie(c, COOKIE) ?? ''))

  site.get('/api/auth/me', c => {
    const person = visitor(c)
    return person ? c.json({ user: { email: person.email, customer: CUSTOMER } }) : c.json({ error: 'unauthorized' }, 401)
  })

  site.post('/api/auth/desktop/exchange', async c => {
    // The answer sets a session cookie, so the request must come from a page of this very origin.
    // A request without the header is refused too.
    if (c.req.header('origin') !== new URL(c.req.url).origin) return c.json({ error: 'forbidden' }, 403)
    const { code, verifier } = await c.req.json<{ code?: unknown; verifier?: unknown }>()
    const hash = hashOf(String(code))
    // Read before the delete below, as the checks that follow need the row. The code is spent even
    // when they fail, so a wrong verifier means starting the login over.
    const row = db.get<{ challenge: string; email: string; ends: number }>('SELECT * FROM portal_codes WHERE code_hash = ?', hash)
    // Whoever tries a code has used it.
    db.run('DELETE FROM portal_codes WHERE code_hash = ?', hash)
    // This is the S256 method of PKCE: the app showed only the digest when it asked for the code,
    // and now proves that it has the verifier behind it.
    const challenge = createHash('sha256').update(String(verifier)).digest('base64url')
    // An unknown, an expired and a mismatched code get the same answer. A code made at 12:00:00
    // still works at 12:05:00 sharp, but not a millisecond later.
    if (!row || row.ends < clock.now() || row.challenge !== challenge) return c.json({ error: 'invalid_code' }, 400)
    const token = newSecret()
    // The table has the hash and the browser has the token; neither alone holds both.
    db.run('INSERT INTO portal_sessions (token_hash, email) VALUES (?, ?)', hashOf(token), row.email)
    // `maxAge` is in seconds, so this is 30 days. `httpOnly` hides the cookie from scripts in the
    // page. `Lax` sends it when a link leads here but not with form posts from other sites, which
    // matters to the POST routes below.
    setCookie(c, COOKIE, token, { path: '/', secure: true, httpOnly: true, sameSite: 'Lax', maxAge: 30 * 24 * 3600 })
    return c.body(null, 204)
  })

  site.get('/skrivebord', c => {
    const { state = '', utfordring = '' } = c.req.query()
    // Both values go into the link below without encoding, so they may hold only the characters
    // that `TOKEN` allows. The challenge must also have the length of the digest that the exchange
    // compares it with.
    if (!TOKEN.test(state) || !TOKEN.test(utfordring)) return show(c, html`<h1>Start innloggingen fra Zelto Chat.</h1>`, 400)
    // Customers have one shared account here, and nothing to protect.
    const code = newPortalCode(core, utfordring, CUSTOMER)
    // `state` goes back to the app unchanged. The code is of use only to whoever has the verifier
    // behind `utfordring`.
    const link = `${LINK_SCHEME}://marivent-auth?state=${state}&code=${code}`
    return show(c, html`<h1>Logg inn i Marivent</h1>
      <p>Du logger inn som kunden <strong>${CUSTOMER}</strong>.</p>
      <p><a class="button" href="${link}">Åpne Zelto Chat</a></p>`)
  })

  site.get('/chat', c => {
    if (!visitor(c)) return c.redirect('/')
    // There is one conversation for all logins, so the query doesn't ask who is looking.
    const messages = db.all<{ author: string; body: string }>('SELECT author, body FROM portal_messages ORDER BY id')
    // `html` escapes the strings put into it, so message bodies appear as text and not as markup.
    // Any author but `Marivent` counts as the customer's side. The voice button only asks for the
    // microphone and shows whether it was granted.
    return show(c, html`<header>
        <strong>${CUSTOMER}</strong>
        <a href="/hjelp" target="_blank">Hjelp</a>
        <a href="https://example.com/" target="_blank">Om Marivent</a>
        <form method="post" action="/logg-ut"><button class="plain">Logg ut</button></form>
      </header>
      <section aria-label="Sendinger">
        ${PARCELS.map(({ what, where, when }) => html`<article><strong>${what}</strong><br />${where} · ${when}</article>`)}
      </section>
      <ol aria-label="Samtale">
        ${messages.map(({ author, body }) => html`<li class="${author === 'Marivent' ? '' : 'mine'}">${body}</li>`)}
      </ol>
      <form class="write" method="post" action="/chat">
        <button type="button" id="voice" aria-label="Snakk">🎙</button>
        <input name="body" aria-label="Skriv til Marivent" placeholder="Skriv til Marivent" autocomplete="off" autofocus required />
        <button>Send</button>
      </form>
      <script>
        document.getElementById('voice').onclick = async event => {
          const button = event.currentTarget
          try {
            await navigator.mediaDevices.getUserMedia({ audio: true })
            button.textContent = '🔴'
          } catch {
            button.textContent = '🚫'
          }
        }
        scrollTo(0, document.body.scrollHeight)
      </script>`)
  })

  site.post('/chat', async c => {
    const person = visitor(c)
    if (!person) return c.redirect('/', 303)
    // The field's `required` lets a lone space through. Trimming makes it empty, and then nothing
    // is stored.
    const body = String((await c.req.formData()).get('body') ?? '').trim()
    const say = (author: string, words: string) =>
      db.run('INSERT INTO portal_messages (author, body) VALUES (?, ?)', author, words)
    if (body) {
      say(person.email, body)
      // The reply is written at once, right after the message, so it has the next place in the
      // order by id.
      say('Marivent', `Takk! Vi ser på det: «${body}»`)
    }
    // With 303 the browser fetches the chat by GET, so reloading the page doesn't send the message
    // again.
    return c.redirect('/chat', 303)
  })

  site.post('/logg-ut', c => {
    // Ends the session of this browser alone, unlike `endPortalSessions`, which goes by the
    // address.
    db.run('DELETE FROM portal_sessions WHERE token_hash = ?', hashOf(getCookie(c, COOKIE) ?? ''))
    // The path must be that of `setCookie`, or the browser keeps the cookie.
    deleteCookie(c, COOKIE, { path: '/', secure: true })
    return c.redirect('/', 303)
  })

  site.get('/hjelp', c => show(c, html`<h1>Hjelp</h1><p>Ring 70 00 00 00.</p><p><a href="/chat">Til samtalen</a></p>`))
  // Has to work without a session, because the chat routes send visitors here who have none.
  site.get('/', c => show(c, html`<h1>Marivent</h1><p>Logg inn for å se sendingene dine.</p>`))
  return site
}

function show(c: Context, content: ReturnType<typeof html>, status: 200 | 400 = 200) {
  // The pages can show messages, so no cache should keep a copy.
  c.header('Cache-Control', 'no-store')
  return c.html(
    html`<!doctype html>
      <html lang="nb">
        <head>
          <meta charset="utf-8" />
          <meta name="viewport" content="width=device-width" />
          <title>Marivent</title>
          <style>
            * { box-sizing: border-box }
            body { margin: 0 auto; max-width: 44rem; padding: 1rem 1rem 5rem; font: 15px/1.5 system-ui, sans-serif; color: #123; background: #fff }
            header { display: flex; gap: 1rem; align-items: center }
            header strong { flex: 1 }
            section { display: grid; gap: 0.5rem; margin: 1rem 0 }
            article { padding: 0.6rem 0.9rem; border: 1px solid #cde; border-radius: 0.6rem }
            ol { display: grid; gap: 0.4rem; margin: 0; padding: 0; list-style: none }
            li { justify-self: start; max-width: 80%; padding: 0.5rem 0.8rem; border-radius: 0.9rem; background: #e8f1f6; overflow-wrap: anywhere }
            .mine { justify-self: end; background: #0b6e8f; color: #fff }
            .write { position: fixed; right: 0; bottom: 0; left: 0; display: flex; gap: 0.5rem; padding: 0.8rem 1rem; background: #fff }
            input { flex: 1; min-width: 0 }
            input, button, .button { font: inherit; padding: 0.5rem 0.9rem; border: 1px solid #9bc; border-radius: 0.6rem }
            button, .button { border-color: #0b6e8f; background: #0b6e8f; color: #fff; text-decoration: none; cursor: pointer }
            .plain { padding: 0; border: 0; background: none; color: #0b6e8f; text-decoration: underline }
          </style>
        </head>
        <body>${content}</body>
      </html>`,
    status,
  )
}
