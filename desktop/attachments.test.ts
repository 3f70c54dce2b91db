import { EventEmitter } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createAttachments } from './attachments.ts'
import { createFakePlatform } from './testing/fakePlatform.ts'

/** USB sticks and some folders on servers know no links, and no test has one of them. */
const disk = vi.hoisted(() => ({ hasLinks: true }))
vi.mock('node:fs/promises', async load => {
  const real = await load<typeof import('node:fs/promises')>()
  const refuse = () => Promise.reject(Object.assign(new Error('not supported'), { code: 'ENOTSUP' }))
  return { ...real, link: (from: string, to: string) => (disk.hasLinks ? real.link(from, to) : refuse()) }
})

let folder: string
beforeEach(() => {
  vi.useFakeTimers()
  folder = mkdtempSync(join(tmpdir(), 'zelto-downloads-'))
})
afterEach(() => {
  vi.useRealTimers()
  rmSync(folder, { recursive: true, force: true })
})

/** What lies in the folder for downloads: the names with their texts. */
const downloaded = () =>
  Object.fromEntries(readdirSync(folder).map(name => [name, readFileSync(join(folder, name), 'utf8')]))

function open(serve = (): Response => new Response('bytes')) {
  const fake = createFakePlatform({ serve })
  fake.platform.app.getPath = () => folder
  const window = new fake.platform.Window({})
  const session = window.webContents.session as typeof window.webContents.session & EventEmitter
  const asked: string[] = []
  session.downloadURL = url => void asked.push(url)
  const attachments = createAttachments({ platform: fake.platform, window: () => window, log: () => '' })
  attachments.watch()
  return {
    ...fake,
    asked,
    attachments,
    /** The platform begins a download, of `chain[0]` by way of the others. */
    begin(chain: string[]) {
      const item = Object.assign(new EventEmitter(), {
        path: '',
        getURL: () => chain.at(-1)!,
        getURLChain: () => chain,
        getFilename: () => 'foreslått.pdf',
        setSavePath: (path: string) => void (item.path = path),
        cancel: () => void item.emit('done', {}, 'cancelled'),
      })
      session.emit('will-download', {}, item)
      return {
        item,
        end(state = 'completed', text = '') {
          if (dirname(item.path) === folder) writeFileSync(item.path, text)
          item.emit('done', {}, state)
        },
      }
    },
  }
}

test('two downloads of one name and address end in two files, each reported with its own', async () => {
  const { attachments, begin, did, asked } = open()
  const address = 'https://files.example/a b/å.pdf'
  const results = Promise.all([1, 2].map(() => attachments.downloadAttachment(address, '../rapport.pdf')))
  const own = begin(['blob:zelto://app/1'])
  const [first, second] = [begin([asked[0]!, 'https://elsewhere.example/1']), begin([asked[1]!])]
  // What a page saves by itself asks nobody where, either.
  own.end('completed', 'egen')
  second.end('completed', 'to')
  await vi.waitFor(() => expect(Object.keys(downloaded())).toEqual(['_rapport.pdf', 'foreslått.pdf']))
  first.end('completed', 'en')
  expect(await results).toEqual([true, true])
  expect(did).toEqual(['_rapport.pdf', '_rapport (2).pdf'].map(name => `reveal ${join(folder, name)}`))
  expect(downloaded()).toEqual({ '_rapport.pdf': 'to', '_rapport (2).pdf': 'en', 'foreslått.pdf': 'egen' })
})

test('a name that another program takes meanwhile stays its own, and what was broken off leaves nothing', async () => {
  const { attachments, begin, asked } = open()
  const address = 'https://files.example/1'
  const result = attachments.downloadAttachment(address, 'Faktura 77.pdf')
  const { end } = begin(asked)
  writeFileSync(join(folder, 'Faktura 77.pdf'), 'fra nettleseren')
  // It has its name, though nothing can be found there. Windows lets only administrators make links.
  const isLinked = process.platform !== 'win32'
  if (isLinked) symlinkSync(join(folder, 'borte'), join(folder, 'Faktura 77 (2).pdf'))
  end('completed', 'fra samtalen')
  expect(await result).toBe(true)
  if (isLinked) rmSync(join(folder, 'Faktura 77 (2).pdf'))
  const kept = { 'Faktura 77.pdf': 'fra nettleseren', [`Faktura 77 (${isLinked ? 3 : 2}).pdf`]: 'fra samtalen' }
  expect(downloaded()).toEqual(kept)

  const broken = attachments.downloadAttachment(address, 'film.mp4')
  begin(asked).end('interrupted', 'halv')
  expect([await broken, downloaded()]).toEqual([false, kept])
})

test('a disk without links never shows a part of a file under its name', async () => {
  disk.hasLinks = false
  onTestFinished(() => void (disk.hasLinks = true))
  const { attachments, begin, asked } = open()
  const result = attachments.downloadAttachment('https://files.example/1', 'film.mp4')
  const { item, end } = begin(asked)
  writeFileSync(join(folder, 'film.mp4'), 'en annen')
  writeFileSync(item.path, '')
  const { ino } = statSync(item.path)
  end('completed', 'hele filmen')
  expect([await result, downloaded()]).toEqual([true, { 'film.mp4': 'en annen', 'film (2).mp4': 'hele filmen' }])
  // It was moved there, not written once more.
  expect(statSync(join(folder, 'film (2).mp4')).ino).toBe(ino)
})

test('a page hears whether what it saved itself is on the disk, whenever it asks', async () => {
  const { attachments, begin } = open()
  const [first, full, slow] = [1, 2, 3].map(number => `blob:zelto://app/${number}`)
  const asked = attachments.pageDownload(first!)
  begin([first!]).end()
  expect(await asked).toBe(true)

  const { item } = begin([full!])
  // With room on the disk, somebody could go on with it.
  item.emit('updated', {}, 'interrupted')
  expect(await attachments.pageDownload(full!)).toBe(false)

  const { end } = begin([slow!])
  const late = attachments.pageDownload(slow!)
  await vi.advanceTimersByTimeAsync(120_000)
  end()
  expect(await late).toBe(true)
})

test('a download without a name takes the suggested one, and one that takes too long is no success', async () => {
  const { attachments, begin, asked } = open()
  const named = attachments.downloadAttachment('https://files.example/1', '')
  begin(asked).end()
  expect([await named, downloaded()]).toEqual([true, { 'foreslått.pdf': '' }])
  const result = attachments.downloadAttachment('https://files.example/1', '')
  begin(asked)
  await vi.advanceTimersByTimeAsync(30_000)
  expect(await result).toBe(false)
})

test('the save panel starts in the downloads, whatever the sender called the file', async () => {
  const { platform, attachments, begin, asked, did } = open()
  const showPanel = vi.fn(async () => ({ canceled: false, filePath: '/valgt/sted.png' }))
  platform.dialog.showSaveDialog = showPanel
  const saved = attachments.saveAttachmentAs('https://files.example/1', '../../.ssh/config')
  await vi.waitFor(() => expect(asked).toHaveLength(1))
  const { item, end } = begin(asked)
  end()
  expect([await saved, item.path]).toEqual([true, '/valgt/sted.png'])
  expect(showPanel.mock.lastCall).toMatchObject([{}, { defaultPath: join(folder, '_.._.ssh_config') }])
  expect(did).toEqual([])

  // The person has chosen a place, and has to hear that nothing is there.
  const full = attachments.saveAttachmentAs('https://files.example/1', 'a.png')
  await vi.waitFor(() => expect(asked).toHaveLength(2))
  begin(asked.slice(1)).item.emit('updated', {}, 'interrupted')
  expect([await full, did]).toEqual([false, ['say sted.png er ikke lagret.']])

  // On a slow line it may still come.
  const slow = attachments.saveAttachmentAs('https://files.example/1', 'a.png')
  await vi.waitFor(() => expect(asked).toHaveLength(3))
  const late = begin(asked.slice(2))
  await vi.advanceTimersByTimeAsync(30_000)
  expect([await slow, did.length]).toEqual([false, 1])
  late.end('interrupted')
  await vi.waitFor(() => expect(did).toHaveLength(2))
})

test.each(['http://files.example/1', 'file:///etc/passwd', 'javascript:1', '', '\0', 'x'.repeat(5000)])(
  'nothing is fetched from %j',
  async address => {
    const { attachments, asked } = open()
    const { downloadAttachment, saveAttachmentAs, copyAttachmentImage } = attachments
    const answers = [downloadAttachment(address, 'a'), saveAttachmentAs(address, 'a'), copyAttachmentImage(address)]
    expect([await Promise.all(answers), asked]).toEqual([[false, false, false], []])
  },
)

test('a picture counts as copied only when the clipboard took it', async () => {
  const { platform, attachments, system } = open()
  expect(await attachments.copyAttachmentImage('https://files.example/1')).toBe(true)
  expect(system.clipboard).toBe('image/png')
  platform.clipboard.write = () => Promise.reject(new Error('no'))
  expect(await attachments.copyAttachmentImage('https://files.example/1')).toBe(false)
  platform.nativeImage.createFromBuffer = () => ({ isEmpty: () => true }) as never
  expect(await attachments.copyAttachmentImage('https://files.example/1')).toBe(false)
})

test('a picture without an end is let go', async () => {
  const letGo = vi.fn()
  const send = (pull: (controller: ReadableStreamDefaultController) => void) =>
    open(() => new Response(new ReadableStream({ pull, cancel: letGo }))).attachments.copyAttachmentImage('https://a.example/')
  expect(await send(controller => controller.enqueue(new Uint8Array(8 << 20)))).toBe(false)
  expect(letGo).toHaveBeenCalledOnce()
})
