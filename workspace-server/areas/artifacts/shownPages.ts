/** Artifact pages on the web. They run on the files' own origin, where no cookie of the workspace is. */
import { timingSafeEqual } from 'node:crypto'
import { getCookie } from 'hono/cookie'
import { html } from 'hono/html'
import type { App, Call, Core } from '../../core/core.ts'
import { FILES_ORIGIN } from '../../core/files.ts'
import { SESSION_COOKIE } from '../../core/sessions.ts'
import { accessOf } from '../drive/access.ts'
import { documentPage, tokenOf } from '../drive/links.ts'
import type { FileRow, VersionRow } from '../drive/tables.ts'
import { followScript } from './follow.ts'

/**
 * Both the making and the reading of addresses build on this prefix: `serveShownPage` cuts it off
 * by its length.
 */
const PATH = '/sider/'
const DAY_MS = 24 * 3_600_000

export function pageRoutes(app: App, core: Core) {
  // Gives a title to links to a page. A file that isn't found gives null.
  core.webPages.add('/s/zelto-artifacts', 'Artifacts', ({ searchParams }) => {
    const file = core.db.get<FileRow>('SELECT * FROM drive_files WHERE id = ?', searchParams.get('file') ?? '')
    return file ? { title: file.title, site_name: 'Zelto Artifacts' } : null
  })

  app.get('/s/zelto-artifacts', c => {
    const me = visitor(c, core)
    if (!me) return c.html(documentPage('Logg inn', html`<p>Logg inn i Zelto for å se siden.</p>`), 401)
    const file = core.db.get<FileRow>('SELECT * FROM drive_files WHERE id = ?', c.req.query('file') ?? '')
    // Gone, trashed and not allowed look alike to the visitor. The rights are checked here, before
    // an address is made, as `serveShownPage` looks only at the token.
    if (!file || file.trashed_with || !accessOf(me, core).ofFile(file).includes('read')) {
      return c.html(documentPage('Siden er ikke tilgjengelig', html`<p>Den er borte, eller du har ikke tilgang.</p>`), 404)
    }
    const address = shownPageAddress(core, file.version_id)
    return c.html(documentPage(file.title, html`<iframe src="${address}" title="${file.title}"></iframe>`))
  })
}

/** Whoever is signed in, in the browser. */
export function visitor(c: Call, core: Core): string | null {
  // A session that has ended counts as none, even though its state can still be found.
  const session = core.sessions.state(getCookie(c, SESSION_COOKIE))
  return session && !session.ended ? session.email : null
}

/** The same all day, so that a page which asks again needn't load again. */
export function shownPageAddress(core: Core, versionId: string): string {
  // The day number is the last part of what is signed. On day 20 000 it becomes 20 002, and the
  // address holds until that day begins: 48 hours if made at midnight, just over 24 if made late
  // in the evening.
  const until = `${versionId}.${Math.floor(core.clock.now() / DAY_MS) + 2}`
  return `${FILES_ORIGIN}${PATH}${until}.${tokenOf(core, until)}`
}

export const isShownPage = (url: string) => url.startsWith(`${FILES_ORIGIN}${PATH}`)

export async function serveShownPage(request: Request, core: Core): Promise<Response> {
  // Takes apart `version.day.token`, so a version id can't hold a dot. Missing parts become empty
  // strings and fail the comparison below.
  const [versionId = '', day = '', token = ''] = new URL(request.url).pathname.slice(PATH.length).split('.')
  const right = Buffer.from(tokenOf(core, `${versionId}.${day}`))
  const given = Buffer.from(token)
  // `timingSafeEqual` throws when the lengths differ, so they are compared first.
  const isRight = given.length === right.length && timingSafeEqual(given, right)
  // The token covers both version and day, so a later day written into the address no longer
  // matches it.
  if (!isRight || Number(day) * DAY_MS < core.clock.now()) return new Response('Siden er utløpt.', { status: 410 })
  const version = core.db.get<VersionRow>('SELECT * FROM drive_versions WHERE id = ?', versionId)!
  // The script that follows the presenter is put after the page's own content. The sandbox lets
  // scripts run but withholds `allow-same-origin`, so the page gets an opaque origin of its own,
  // even when opened outside a frame.
  return new Response((await new Response(core.bodies.read(version.body)).text()) + followScript, {
    headers: {
      'Content-Type': 'text/html; charset=utf-8',
      'Content-Security-Policy': 'sandbox allow-scripts allow-popups allow-forms allow-modals',
      'X-Content-Type-Options': 'nosniff',
      'Cache-Control': 'no-store',
    },
  })
}
