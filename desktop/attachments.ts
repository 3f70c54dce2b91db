/** What a person can do with an attachment outside the app: keep the file, or paste the picture. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Log } from './diagnostics/diagnostics.ts'
import { requestLabel } from './diagnostics/redaction.ts'
import { messageOf } from './errors.ts'
import type { DownloadItem, Platform, PlatformSession, PlatformWindow } from './platform.ts'
import { downloadTarget, isDownloadUrl, safeFileName } from './policy.ts'

const WAIT_MS = 30_000
/** More than the largest attachment has. */
const MOST_PICTURE_BYTES = 32 * 1024 * 1024

export type Attachments = ReturnType<typeof createAttachments>

export function createAttachments(options: {
  platform: Pick<Platform, 'app' | 'clipboard' | 'ClipboardItem' | 'dialog' | 'nativeImage' | 'session' | 'shell'>
  window: () => PlatformWindow | null
  log: Log
}) {
  const { platform, window, log } = options
  const { app, clipboard, ClipboardItem, dialog, nativeImage, shell } = platform
  /** Files that don't exist yet, and whose names are taken all the same. */
  const underWay = new Set<string>()
  /** Each download belongs to one request, also when two are for the same address. */
  const claimed = new WeakSet<DownloadItem>()

  /**
   * Lets the window's session download `url` to where `pickPath` says. Answers the path, or null when the file hasn't
   * arrived in time; it may still do so later.
   */
  function download(url: string, pickPath: (suggested: string) => string): Promise<string | null> {
    const session = window()?.webContents.session
    if (!session || !isDownloadUrl(url)) return Promise.resolve(null)
    const address = new URL(url).href
    return new Promise(resolve => {
      const finish = (path: string | null) => {
        clearTimeout(timer)
        session.removeListener('will-download', take)
        resolve(path)
      }
      const timer = setTimeout(finish, WAIT_MS, null)
      function take(_event: unknown, item: DownloadItem) {
        if (claimed.has(item) || firstAddress(item) !== address) return
        claimed.add(item)
        session!.removeListener('will-download', take)
        const path = pickPath(item.getFilename())
        underWay.add(path)
        item.setSavePath(path)
        item.once('done', (_done, state) => {
          underWay.delete(path)
          if (state !== 'completed') log('download', `${state}: ${requestLabel('GET', url)}`)
          finish(state === 'completed' ? path : null)
        })
      }
      session.on('will-download', take)
      session.downloadURL(address)
    })
  }

  return {
    /** Puts it into the folder for downloads, beside whatever has its name there. */
    async downloadAttachment(url: string, name: string): Promise<boolean> {
      const taken = (path: string) => underWay.has(path) || existsSync(path)
      const path = await download(url, suggested => downloadTarget(app.getPath('downloads'), name || suggested, taken))
      if (path) shell.showItemInFolder(path)
      return path !== null
    },

    async saveAttachmentAs(url: string, name: string): Promise<boolean> {
      const parent = window()
      if (!parent || !isDownloadUrl(url)) return false
      const { canceled, filePath } = await dialog.showSaveDialog(parent, {
        // The name is its sender's, and must not lead to another folder.
        defaultPath: join(app.getPath('downloads'), safeFileName(name) || 'bilde'),
        properties: ['createDirectory', 'showOverwriteConfirmation'],
      })
      if (canceled || !filePath) return false
      return (await download(url, () => filePath)) !== null
    },

    /** Puts the picture itself on the clipboard, so that it can be pasted into a mail. */
    async copyAttachmentImage(url: string): Promise<boolean> {
      if (!isDownloadUrl(url)) return false
      const bytes = await fetchPicture(platform.session.defaultSession, url)
      const image = bytes && nativeImage.createFromBuffer(bytes)
      if (!image || image.isEmpty()) return false
      try {
        const type = 'image/png'
        await clipboard.write([new ClipboardItem({ [type]: new Blob([new Uint8Array(image.toPNG())], { type }) })])
        return true
      } catch (error) {
        log('warn', `attachments: the clipboard refused the picture: ${messageOf(error)}`)
        return false
      }
    },
  }
}

/** Null when the server refuses, sends more than a picture can have, or takes too long. */
async function fetchPicture(session: PlatformSession, url: string): Promise<Buffer | null> {
  const call = new AbortController()
  const timer = setTimeout(() => call.abort(), WAIT_MS)
  try {
    const answer = await session.fetch(url, { cache: 'no-store', signal: call.signal })
    if (!answer.ok) return null
    const parts: Uint8Array[] = []
    let size = 0
    for await (const part of answer.body ?? []) {
      size += part.length
      if (size > MOST_PICTURE_BYTES) return null
      parts.push(part)
    }
    return Buffer.concat(parts)
  } catch (error) {
    if (call.signal.aborted) return null
    throw error
  } finally {
    clearTimeout(timer)
    call.abort()
  }
}

/** Redirects end elsewhere, so the address that was asked for is the first of the chain. */
function firstAddress(item: DownloadItem): string {
  const [first = item.getURL()] = item.getURLChain()
  return URL.canParse(first) ? new URL(first).href : first
}
