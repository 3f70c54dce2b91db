import { createRequire } from 'node:module'
import type Sharp from 'sharp'
import { Refusal } from '../../core/answers.ts'
import type { App, Core } from '../../core/core.ts'
import { fileOf } from './access.ts'
import { versionOf } from './changes.ts'

const SIZES = [160, 480]
/** What a large camera takes; more would need too much memory. */
const MOST_PIXELS = 120_000_000
const DRAWN = /^image\/(jpeg|png|gif|webp|tiff|avif)\b/i

export const hasThumbnail = (mimeType: string) => DRAWN.test(mimeType)

/** It takes longer to load than the rest of the server, and most tests never need it. */
function loadSharp(): typeof Sharp {
  const sharp = createRequire(import.meta.url)('sharp') as typeof Sharp
  // Several pictures are drawn at once already; more threads for each would hold up whoever answers requests.
  sharp.concurrency(1)
  return sharp
}

/** Small pictures of pictures, each made once and kept beside the original. */
export function thumbnailRoutes(app: App, core: Core) {
  const { bodies } = core
  const making = new Map<string, Promise<void>>()

  const make = async (body: string, id: string, size: number) => {
    const picture = loadSharp()(bodies.source(body), { limitInputPixels: MOST_PIXELS })
      .autoOrient()
      .resize(size, size, { fit: 'cover', withoutEnlargement: true })
      .webp({ quality: 78 })
    bodies.put(id, await picture.toBuffer())
  }

  app.get('/api/drive/files/:file/thumbnail', async c => {
    const { row: file } = fileOf(c, core, 'read')
    const version = versionOf(core, file, c.req.query('version_id') || file.version_id)
    const none = new Refusal(404, 'Dokumentet har ikke noe bilde.')
    if (!hasThumbnail(version.mime_type)) throw none
    const size = SIZES.find(known => known >= Number(c.req.query('size') ?? SIZES[0])) ?? SIZES.at(-1)!
    const id = `${version.body}.${size}`
    if (!bodies.has(id)) {
      const made = making.get(id) ?? make(version.body, id, size).finally(() => making.delete(id))
      making.set(id, made)
      // Not every file is what its type says.
      await made.catch(() => {
        throw none
      })
    }
    return new Response(bodies.read(id), {
      headers: { 'Content-Type': 'image/webp', 'Cache-Control': 'private, max-age=86400' },
    })
  })
}
