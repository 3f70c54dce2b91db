/** Screens on the wall. Whoever works in the company shows pages there, and each person has one of their own. */
import { html, raw } from 'hono/html'
import { Refusal } from '../../core/answers.ts'
import type { App, Core, Example } from '../../core/core.ts'
import { readBody, text } from '../../core/request.ts'
import { accessOf } from '../drive/access.ts'
import { versionOf } from '../drive/changes.ts'
import type { FileRow } from '../drive/tables.ts'
import { shownPageAddress, visitor } from './shownPages.ts'

/**
 * A screen without an `owner` is shared by its company. `wall_showings` has the screen as its key,
 * so there is at most one showing for each, and `position` is a share of the scrollable height,
 * from 0 to 1.
 */
export const SCREEN_TABLES = `
CREATE TABLE IF NOT EXISTS wall_screens (id TEXT PRIMARY KEY, company TEXT NOT NULL, owner TEXT, name TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS wall_showings (
  screen TEXT PRIMARY KEY, email TEXT NOT NULL, file_id TEXT NOT NULL, version_id TEXT, position REAL NOT NULL DEFAULT 0,
  tab TEXT NOT NULL DEFAULT ''
);
`

/**
 * When `owner` is set, `company` plays no part in who may use the screen.
 */
type Screen = { id: string; company: string; owner: string | null; name: string }
/**
 * `email` is whoever shows the page, and decides whose moves and stops count. A null `version_id`
 * means the file's current version.
 */
type Showing = { screen: string; email: string; file_id: string; version_id: string | null; position: number; tab: string }

/**
 * Longer tab keys are cut, not refused. A cut key no longer equals the one the page works out, so
 * that tab isn't followed.
 */
const LONGEST_TAB = 120

/**
 * A showing begins with start, is moved by position and ends with stop, while the screen asks
 * again and again what to show. The table is all the state they share, so people and screens never
 * talk directly.
 */
export function screenRoutes(app: App, core: Core) {
  const { db, people } = core
  const showingOn = (screen: string) => db.get<Showing>('SELECT * FROM wall_showings WHERE screen = ?', screen)
  /** None for what lies in the trash. */
  const fileOf = ({ file_id }: Pick<Showing, 'file_id'>) =>
    db.get<FileRow>("SELECT * FROM drive_files WHERE id = ? AND trashed_with = ''", file_id)

  // Every route that names a screen passes through here, so rights are decided in one place. An
  // unknown screen and somebody else's give the same 404.
  function screenFor(me: string, id: unknown): Screen {
    const screen = db.get<Screen>('SELECT * FROM wall_screens WHERE id = ?', text(id))
    // A personal screen is for its owner alone. Colleagues get in only where there is no owner.
    const isTheirs = screen && (screen.owner ? screen.owner === me : people.worksIn(me, screen.company))
    if (!isTheirs) throw new Refusal(404, 'Skjermen finnes ikke.')
    return screen
  }

  app.get('/api/tv/cast/targets', c => {
    const company = text(c.req.query('company'))
    // Without a company there is no check, and the list holds the person's own screens.
    if (company) people.requireCompany(c.var.me, company)
    // `owner IS NOT NULL` is 0 for shared screens and 1 for personal ones, so the shared come
    // first, each group by name.
    const screens = db.all<Screen>(
      'SELECT * FROM wall_screens WHERE owner = ? OR (owner IS NULL AND company = ?) ORDER BY owner IS NOT NULL, name',
      c.var.me,
      company,
    )
    return c.json({
      devices: screens.map(({ id, name, owner }) => {
        const showing = showingOn(id)
        // A showing whose file is in the trash counts as nothing shown. `showing` is then
        // undefined and falls out of the JSON.
        const file = showing && fileOf(showing)
        return {
          device_id: id,
          name,
          personal: owner !== null,
          showing: file && { by: people.find(showing.email)?.name, title: file.title },
        }
      }),
    })
  })

  app.post('/api/tv/cast/start', async c => {
    const body = await readBody(c)
    const screen = screenFor(c.var.me, body.device_id)
    const file = fileOf({ file_id: text(body.file_id) })
    // A page that is missing, trashed or not readable gives one and the same answer.
    if (!file || !accessOf(c.var.me, core).ofFile(file).includes('read')) throw new Refusal(404, 'Siden finnes ikke.')
    // With a version given, the screen stays on it. With none, null is stored and the screen moves
    // on when the file gets a new version.
    const version = text(body.version_id) ? versionOf(core, file, text(body.version_id)).id : null
    // REPLACE removes the whole old row, whoever it belonged to. `position` and `tab` aren't
    // named, so they start again at 0 and '', and a new page isn't opened halfway down.
    db.run(
      'INSERT OR REPLACE INTO wall_showings (screen, email, file_id, version_id) VALUES (?, ?, ?, ?)',
      screen.id,
      c.var.me,
      file.id,
      version,
    )
    return c.json({ device_id: screen.id, device_name: screen.name, position_available: true })
  })

  app.post('/api/tv/cast/position', async c => {
    const { device_id: id, position, tab } = await readBody(c)
    // Both ends are allowed. Written as a negation, the test also refuses NaN, which fails every
    // comparison.
    if (typeof position !== 'number' || !(position >= 0 && position <= 1)) throw new Refusal(400, 'Ugyldig plass.')
    // Matching on the email means that someone whose page has been replaced moves nothing. They
    // still get `ok`, as no row changed is not an error.
    db.run(
      'UPDATE wall_showings SET position = ?, tab = ? WHERE screen = ? AND email = ?',
      position,
      text(tab).slice(0, LONGEST_TAB),
      screenFor(c.var.me, id).id,
      c.var.me,
    )
    return c.json({ ok: true })
  })

  // A stop that comes late must not end what the next person shows.
  app.post('/api/tv/cast/stop', async c => {
    const { device_id: id } = await readBody(c)
    db.run('DELETE FROM wall_showings WHERE screen = ? AND email = ?', screenFor(c.var.me, id).id, c.var.me)
    return c.json({ ok: true })
  })

  /** What the screen itself asks. */
  app.get('/api/tv/screens/:screen', c => {
    // `wallPage` asks this about three times a second, so it must stay cheap and change nothing.
    const { id, name } = screenFor(c.var.me, c.req.param('screen'))
    const showing = showingOn(id)
    const file = showing && fileOf(showing)
    if (!showing || !file) return c.json({ name })
    const { position, tab, version_id: version } = showing
    // A pinned version wins over the current one. When the version changes so does the address,
    // and that is what makes the screen load the page anew.
    const address = shownPageAddress(core, version ?? file.version_id)
    return c.json({ name, showing: { title: file.title, address, position, tab } })
  })

  app.get('/s/tv/:screen', c => {
    // The person comes from the session cookie here, not from `c.var.me`. Without a session the
    // answer is a page to read, with status 401.
    const me = visitor(c, core)
    if (!me) return c.html(html`<!doctype html><title>Skjerm</title><p>Logg inn i Zelto først.</p>`, 401)
    return c.html(wallPage(screenFor(me, c.req.param('screen'))))
  })
}

/**
 * The three shared screens have a null owner. Ingrid's has an empty company, because the column
 * can't be null and `screenFor` goes by the owner.
 */
export function writeScreens({ db }: Core, { email }: Example) {
  for (const [id, company, owner, name] of [
    ['butikken', 'solbakken', null, 'Skjerm i butikken'],
    ['pauserommet', 'solbakken', null, 'Pauserommet'],
    ['kjorekontoret', 'fjordfrakt', null, 'Kjørekontoret'],
    ['hjemme', '', email('Ingrid'), 'Stua hjemme'],
  ] as const) {
    db.run('INSERT INTO wall_screens (id, company, owner, name) VALUES (?, ?, ?, ?)', id, company, owner, name)
  }
}

/**
 * Asks for the showing every 300 ms and compares it with the last. No showing removes `src`, which
 * hides the frame and uncovers the name; a new address loads the page; a new position or tab alone
 * is sent on without loading. `onload` sends the place once more, since a page that is still
 * loading can't hear it. The message goes to '*' because a sandboxed page has an opaque origin
 * that can't be named.
 */
function wallPage({ id, name }: Screen) {
  return html`<!doctype html>
    <html lang="nb">
      <head>
        <meta charset="utf-8" />
        <title>${name} – Zelto</title>
        <style>
          body {
            margin: 0;
            background: #152022;
            color: #fff;
            font: 2rem system-ui;
          }
          p {
            position: fixed;
            inset: 0;
            display: grid;
            place-content: center;
            margin: 0;
          }
          iframe {
            position: fixed;
            width: 100%;
            height: 100%;
            border: 0;
            background: #fff;
          }
          iframe:not([src]) {
            display: none;
          }
        </style>
      </head>
      <body>
        <p>${name}</p>
        <iframe title="Siden som vises"></iframe>
        <script>
          const frame = document.querySelector('iframe')
          let shown
          const follow = () => frame.contentWindow.postMessage({ channel: 'screen', ...shown }, '*')
          frame.onload = follow
          setInterval(async () => {
            const { showing } = await (await fetch('/api/tv/screens/${raw(encodeURIComponent(id))}')).json()
            const isNews = JSON.stringify(showing) !== JSON.stringify(shown)
            shown = showing
            if (!showing) frame.removeAttribute('src')
            else if (frame.src !== showing.address) frame.src = showing.address
            else if (isNews) follow()
          }, 300)
        </script>
      </body>
    </html>`
}
