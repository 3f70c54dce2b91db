import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { createWriteStream } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { DownloadEvents, DownloadItem } from '../../desktop/platform.ts'
import type { SessionJar } from './cookieJar.ts'
import { decoded, follow } from './follow.ts'
import type { Answer, Send } from './transport.ts'

export class Download extends EventEmitter<DownloadEvents> implements DownloadItem {
  savePath: string | undefined
  #chain: string[]
  #name: string

  constructor(chain: string[], name: string) {
    super()
    this.#chain = chain
    this.#name = name
  }

  getURL = () => this.#chain.at(-1)!
  getURLChain = () => this.#chain
  getFilename = () => this.#name
  setSavePath = (path: string) => void (this.savePath = path)
  /** What is interrupted here is over by itself. */
  cancel = () => {}
}

/**
 * Fetches `url` into the file that a listener names while `announce` runs; else into `folder`.
 */
export async function startDownload(
  url: string,
  world: { send: Send; jar: SessionJar; folder: () => string; announce: (item: DownloadItem) => void },
): Promise<void> {
  const { send, jar, folder, announce } = world
  let answer: Answer | null = null
  let chain = [url]
  try {
    ;({ answer, chain } = await follow(send, jar, { url, method: 'GET', headers: new Headers(), body: null }))
  } catch (error) {
    console.error(`A download did not begin: ${(error as Error).message}`)
  }
  const item = new Download(chain, answer ? fileName(answer, chain.at(-1)!) : '')
  announce(item)
  try {
    if (!answer || answer.status >= 400) throw new Error(`The server answered ${answer?.status ?? 'nothing'}`)
    await writeDownload(decoded(answer), item.savePath ?? join(folder(), item.getFilename()))
    item.emit('done', {}, 'completed')
  } catch (error) {
    void answer?.body.dump().catch(() => {})
    console.error(`A download failed: ${(error as Error).message}`)
    item.emit('done', {}, 'interrupted')
  }
}

/** The file appears under its name when it is whole. */
export async function writeDownload(bytes: Readable, path: string): Promise<void> {
  // A name of its own, since the file's may be as long as names can be.
  const unfinished = join(dirname(path), `${randomUUID()}.part`)
  try {
    // A machine without a desktop has no folder for downloads yet.
    await mkdir(dirname(path), { recursive: true })
    await pipeline(bytes, createWriteStream(unfinished))
    await rename(unfinished, path)
  } catch (error) {
    await rm(unfinished, { force: true }).catch(() => {})
    throw error
  }
}

/** What the server calls the file, else what its address does. It never names a folder. */
export function fileName({ headers }: Pick<Answer, 'headers'>, url: string): string {
  const disposition = headers.find(([name]) => name === 'content-disposition')?.[1] ?? ''
  const encoded = /filename\*=UTF-8''([^;]+)/i.exec(disposition)?.[1]
  const plain = /filename="?([^";]+)/i.exec(disposition)?.[1]
  const name = encoded ? decode(encoded) : (plain ?? decode(basename(new URL(url).pathname)))
  return basename(name.replaceAll('\\', '/')) || 'download'
}

function decode(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
