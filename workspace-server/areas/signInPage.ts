/** The pages that the browser shows while somebody signs in for the app. */
import { html } from 'hono/html'
import type { Call } from '../core/core.ts'

/**
 * Taken from html itself, whose result can be a string or a promise of one; both can be nested in
 * another template.
 */
type Markup = ReturnType<typeof html>

export function loginForm(state: string, problem: string): Markup {
  // The state comes from the app that opened the page and must go back to it in the link. Without
  // one there is no app to hand a session to, so no form is offered.
  if (!state) {
    return html`<h1>Logg inn</h1>
      <p>Start innloggingen fra Zelto Chat.</p>`
  }
  return html`<h1>Logg inn i Zelto Chat</h1>
    <form method="post" action="/app-login">
      <input type="hidden" name="state" value="${state}" />
      ${credentials(problem)}
    </form>`
}

/** In place of a page that only people who are signed in may see. It comes back afterwards. */
export function askToSignIn(c: Call, problem = '', back = c.req.url.slice(new URL(c.req.url).origin.length)) {
  // By default back is the current address without its origin: a request for /tasks?doc=1 on any
  // host gives "/tasks?doc=1". /web-login accepts only such paths, so a full URL here would send
  // people to "/".
  const form = html`<h1>Logg inn i Zelto</h1>
    <form method="post" action="/web-login">
      <input type="hidden" name="back" value="${back}" />
      ${credentials(problem)}
    </form>`
  return page(c, form, 401)
}

/**
 * The fields that both forms share. The names email and password are what the sign-in routes read.
 * An empty problem leaves out the alert.
 */
const credentials = (problem: string) =>
  html`<label>E-post <input name="email" type="email" autocomplete="username" required autofocus /></label>
    <label>Passord <input name="password" type="password" autocomplete="current-password" required /></label>
    ${problem ? html`<p role="alert">${problem}</p>` : ''}
    <button>Logg inn</button>`

/** Opens the app, which waits for this link. */
export function handOff(name: string, link: string): Markup {
  // The html template escapes name and link. The script reads the address from the anchor instead
  // of having it written into the code, so the link needs escaping only as an attribute. The
  // visible link remains for browsers that don't open the app by themselves.
  return html`<h1>Hei, ${name}</h1>
    <p>Du er logget inn. Zelto Chat åpner seg av seg selv.</p>
    <p><a id="open" href="${link}">Åpne Zelto Chat</a></p>
    <script>
      location.href = document.getElementById('open').href
    </script>`
}

export function page(c: Call, content: Markup, status: 200 | 401 | 404 = 200, title = 'Logg inn') {
  // The hand-off page contains a session token, so no cache may keep a copy.
  c.header('Cache-Control', 'no-store')
  // Keeps other sites from showing the password form inside a frame.
  c.header('X-Frame-Options', 'DENY')
  return c.html(
    html`<!doctype html>
      <html lang="nb">
        <head>
          <meta charset="utf-8" />
          <meta name="viewport" content="width=device-width" />
          <title>${title} – Zelto</title>
          <style>
            :root {
              color-scheme: light dark;
              font:
                16px/1.5 system-ui,
                sans-serif;
            }
            body {
              max-width: 22rem;
              margin: 15vh auto;
              padding: 0 1rem;
            }
            form,
            label {
              display: grid;
              gap: 0.5rem;
            }
            form {
              gap: 1rem;
            }
            input,
            button {
              font: inherit;
              padding: 0.6rem;
            }
          </style>
        </head>
        <body>
          ${content}
        </body>
      </html>`,
    status,
  )
}
