/*
 * Makes, changes and revokes links that open a file without signing in, and serves what they show.
 * An address is the link's id, a dot and a token, and the token is an HMAC of the id under a
 * secret kept in the database. The page is served by the app, while the bytes come from
 * FILES_ORIGIN through serveLinkedFile. Both go through openLink, so a revoked or expired link
 * stops working in both places.
 */
import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import { html } from 'hono/html'
import type { App, Call, Core } from '../../core/core.ts'
import { FILES_ORIGIN } from '../../core/files.ts'
import { readBody, type Body } from '../../core/request.ts'
import { fileOf, refusal, requireLive } from './access.ts'
import { findFile, newId, versionOf } from './changes.ts'
import type { FileRow, VersionRow } from './tables.ts'

const DAY_MS = 24 * 3_600_000
const STANDARD_DAYS = 30
const MOST_DAYS = 365
/** Below it lie the page that a link opens, and on the files' own origin what the page shows. */
const PATH = '/delt'

type LinkRow = {
  id: string
  file_id: string
  /** Null: always the newest. */
  version_id: string | null
  expires_at: string
  revoked_at: string | null
  created_at: string
}

/** Links that show a file to whoever has them. */
export function linkRoutes(app: App, core: Core) {
  const { clock, db } = core

  // The status tells of revocation alone. Whether the time has run out is seen from expires_at.
  const record = (link: LinkRow) => ({
    link_id: link.id,
    status: link.revoked_at ? 'revoked' : 'active',
    expires_at: link.expires_at,
    revoked_at: link.revoked_at,
    created_at: link.created_at,
    follows_latest: link.version_id === null,
    version_id: link.version_id,
    can_copy: true,
  })
  // The file's id is part of the search, so a link is reached only through the file it belongs to.
  const linkOf = (c: Call, file: FileRow) => {
    const link = db.get<LinkRow>('SELECT * FROM drive_links WHERE id = ? AND file_id = ?', c.req.param('link'), file.id)
    if (!link) throw refusal(404, 'Lenken finnes ikke.')
    return link
  }
  const address = (c: Call, { id }: LinkRow) => `${new URL(c.req.url).origin}${PATH}/${id}.${tokenOf(core, id)}`
  // Without an id, coalesce falls back to the row's own id and all open links of the file are
  // revoked. Those revoked before keep their first revoked_at.
  const revoke = (file: FileRow, id?: string) =>
    db.run(
      'UPDATE drive_links SET revoked_at = ? WHERE file_id = ? AND revoked_at IS NULL AND id = coalesce(?, id)',
      clock.iso(),
      file.id,
      id,
    )

  app.get('/api/drive/files/:file/public-link', c => {
    const { row: file } = fileOf(c, core, 'read')
    const links = db.all<LinkRow>('SELECT * FROM drive_links WHERE file_id = ? ORDER BY created_at DESC, id', file.id)
    return c.json({ links: links.map(record) })
  })

  /** A file has one link at a time. */
  app.post('/api/drive/files/:file/public-link', async c => {
    const { row: file } = fileOf(c, core, 'share')
    requireLive(file)
    const body = await readBody(c)
    const link: LinkRow = {
      id: newId(),
      file_id: file.id,
      version_id: body.follows_latest === false ? file.version_id : null,
      expires_at: endOf(core, body) ?? clock.iso(clock.now() + STANDARD_DAYS * DAY_MS),
      revoked_at: null,
      created_at: clock.iso(),
    }
    // Old links go before the new one is added, otherwise revoke would take the new one as well.
    // The transaction keeps the file from being left without a link if adding fails.
    db.transaction(() => {
      revoke(file)
      addLink(core, link)
    })
    return c.json({ url: address(c, link), link: record(link) })
  })

  app.patch('/api/drive/files/:file/public-link/:link', async c => {
    const { row: file } = fileOf(c, core, 'share')
    const link = linkOf(c, file)
    const body = await readBody(c)
    // Switching off follows_latest pins the version current at this call, not the one from when
    // the link was made. What is not sent stays as it was, and the address does not change, since
    // the token depends on the id alone.
    if (typeof body.follows_latest === 'boolean') link.version_id = body.follows_latest ? null : file.version_id
    link.expires_at = endOf(core, body) ?? link.expires_at
    db.run('UPDATE drive_links SET version_id = ?, expires_at = ? WHERE id = ?', link.version_id, link.expires_at, link.id)
    return c.json({ link: record(link) })
  })

  app.get('/api/drive/files/:file/public-link/:link/url', c => {
    const { row: file } = fileOf(c, core, 'share')
    return c.json({ url: address(c, linkOf(c, file)), can_copy: true })
  })

  app.delete('/api/drive/files/:file/public-link/:link', c => {
    const { row: file } = fileOf(c, core, 'share')
    revoke(file, linkOf(c, file).id)
    return c.json({ revoked: true })
  })

  // Nobody has to be signed in for what follows.
  app.get(`${PATH}/:address`, c => {
    const found = openLink(core, c.req.param('address'))
    // Wrong token, revoked, expired and trashed all get the same answer, so the page does not tell
    // which it was.
    if (!found) {
      return c.html(documentPage('Lenken virker ikke lenger', html`<p>Be den som delte dokumentet, om en ny.</p>`), 410)
    }
    const { file, version } = found
    const bytes = `${FILES_ORIGIN}${PATH}/${c.req.param('address')}`
    // HTML goes in a frame and images in an img, both loaded from the files' origin. Other types
    // get just the download link.
    const shown = /^(text\/html|application\/xhtml)/.test(version.mime_type)
      ? html`<iframe src="${bytes}" title="${file.title}"></iframe>`
      : version.mime_type.startsWith('image/') && html`<img src="${bytes}" alt="" />`
    return c.html(documentPage(file.title, html`${shown || ''}<p><a href="${bytes}?download=1">Last ned ${version.filename}</a></p>`))
  })
}

export function addLink({ db }: Core, link: LinkRow) {
  db.run(
    'INSERT INTO drive_links (id, file_id, version_id, expires_at, revoked_at, created_at) VALUES (?, ?, ?, ?, ?, ?)',
    link.id,
    link.file_id,
    link.version_id,
    link.expires_at,
    link.revoked_at,
    link.created_at,
  )
}

/** What a link shows, on an origin where no cookie of the workspace is: scripts of a page may run there. */
export function serveLinkedFile(request: Request, core: Core): Response {
  const url = new URL(request.url)
  // Cuts off the path and the slash after it: "/delt/" is 6 characters, so "/delt/abc.xyz" leaves
  // "abc.xyz".
  const found = openLink(core, url.pathname.slice(PATH.length + 1))
  if (!found) return new Response('Lenken virker ikke lenger.', { status: 410 })
  const { version } = found
  const how = url.searchParams.get('download') === '1' ? 'attachment' : 'inline'
  return new Response(core.bodies.read(version.body), {
    headers: {
      'Content-Type': version.mime_type,
      'Content-Length': String(version.byte_size),
      'Content-Disposition': `${how}; filename*=UTF-8''${encodeURIComponent(version.filename)}`,
      'Content-Security-Policy': 'sandbox allow-scripts',
      'X-Content-Type-Options': 'nosniff',
      'Cache-Control': 'no-store',
    },
  })
}

export const isLinkedFile = (url: string) => url.startsWith(`${FILES_ORIGIN}${PATH}/`)

/**
 * Splits the address at the dot and checks the token before the link is looked up. A missing half
 * becomes an empty string and fails the check.
 */
function openLink(core: Core, address: string): { file: FileRow; version: VersionRow } | null {
  const [id = '', token = ''] = address.split('.')
  const right = Buffer.from(tokenOf(core, id))
  const given = Buffer.from(token)
  // timingSafeEqual throws when the lengths differ, so they are compared first.
  if (given.length !== right.length || !timingSafeEqual(given, right)) return null
  const link = core.db.get<LinkRow>('SELECT * FROM drive_links WHERE id = ?', id)
  // Both times are strings from the same clock, so comparing them as text compares the moments. A
  // link is dead from the very instant in expires_at.
  if (!link || link.revoked_at || link.expires_at <= core.clock.iso()) return null
  const file = findFile(core, link.file_id)
  // Trashing the file closes the link without changing it, so it opens again if the file is
  // restored in time.
  return file.trashed_with ? null : { file, version: versionOf(core, file, link.version_id ?? file.version_id) }
}

/** Made anew whenever it is needed, so that no link stands in the database. */
export function tokenOf({ db }: Core, linkId: string): string {
  db.run(
    'INSERT INTO drive_secret (secret) SELECT ? WHERE NOT EXISTS (SELECT 1 FROM drive_secret)',
    randomBytes(32).toString('hex'),
  )
  const { secret } = db.get<{ secret: string }>('SELECT secret FROM drive_secret')!
  return createHmac('sha256', secret).update(linkId).digest('base64url')
}

/**
 * Null means that no length was asked for, and the caller decides: a new link gets 30 days, a
 * changed one keeps its end. Days count from now, and fractions pass, so 1.5 gives 36 hours.
 */
function endOf({ clock }: Core, { days }: Body): string | null {
  if (days === undefined || days === null) return null
  if (typeof days !== 'number' || !(days >= 1 && days <= MOST_DAYS)) {
    throw refusal(400, `En lenke kan virke i 1 til ${MOST_DAYS} dager.`)
  }
  return clock.iso(clock.now() + days * DAY_MS)
}

/**
 * The html helper escapes title when it is put in, while content is already html and goes in as it
 * is.
 */
export function documentPage(title: string, content: ReturnType<typeof html>) {
  return html`<!doctype html>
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
            max-width: 60rem;
            margin: 2rem auto;
            padding: 0 1rem;
          }
          iframe,
          img {
            width: 100%;
            border: 0;
          }
          iframe {
            height: 75vh;
          }
        </style>
      </head>
      <body>
        <h1>${title}</h1>
        ${content}
      </body>
    </html>`
}
