/*
 * Moves what pages download from the engine's folder to its final place and reports each file as a
 * download item. The begin event files an item under the engine's guid; progress events find it by
 * that guid and either bring the file over or end the item as interrupted. Both listeners are
 * attached before the last call switches the events on, so no download slips by unseen.
 */
import { createReadStream } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { DownloadItem } from '../../desktop/platform.ts'
import { Download, writeDownload } from '../network/downloads.ts'
import type { DevToolsSession } from './devtools.ts'

type Beginning = { guid: string; url: string; suggestedFilename: string }
type Progress = { guid: string; state: 'inProgress' | 'completed' | 'canceled'; filePath?: string }

/**
 * What pages save by themselves. The engine writes it into the folder `aside` first; from there it goes to where a listener
 * says while `announce` runs, else into `downloads`.
 */
export async function followPageDownloads(
  browser: DevToolsSession,
  { aside, downloads, announce }: { aside: string; downloads: () => string; announce: (item: DownloadItem) => void },
): Promise<void> {
  const begun = new Map<string, Download>()

  browser.on('Browser.downloadWillBegin', ({ guid, url, suggestedFilename }: Beginning) => {
    const item = new Download([url], suggestedFilename)
    begun.set(guid, item)
    announce(item)
  })
  // With `allowAndName` the engine names the file after the guid, so the path can be worked out
  // when the event carries none.
  browser.on('Browser.downloadProgress', ({ guid, state, filePath = join(aside, guid) }: Progress) => {
    const item = begun.get(guid)
    if (!item || state === 'inProgress') return
    // A repeated final event then finds no item, which keeps `done` to one per download.
    begun.delete(guid)
    if (state === 'completed') void bring(filePath, item)
    else item.emit('done', {}, 'interrupted')
  })

  async function bring(file: string, item: Download): Promise<void> {
    try {
      await writeDownload(createReadStream(file), item.savePath ?? join(downloads(), item.getFilename()))
      item.emit('done', {}, 'completed')
    } catch (error) {
      console.error(`A page's download failed: ${(error as Error).message}`)
      item.emit('done', {}, 'interrupted')
    } finally {
      // Runs after success and failure alike. Nobody awaits `bring`, so a rejection from here
      // would go unhandled.
      await rm(file, { force: true }).catch(() => {})
    }
  }

  // A run that crashed may have left something.
  await rm(aside, { recursive: true, force: true })
  await browser.send('Browser.setDownloadBehavior', { behavior: 'allowAndName', downloadPath: aside, eventsEnabled: true })
}
