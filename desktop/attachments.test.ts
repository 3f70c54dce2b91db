import { EventEmitter } from 'node:events'
import { resolve } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createAttachments } from './attachments.ts'
import { createFakePlatform } from './testing/fakePlatform.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const downloaded = (name: string) => resolve('/downloads', name)

function open(serve = (): Response => new Response('bytes')) {
  const fake = createFakePlatform({ serve })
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
      return { item, end: (state = 'completed') => item.emit('done', {}, state) }
    },
  }
}

test('two downloads of one name and address end in two files, each reported with its own', async () => {
  const { attachments, begin, did, asked } = open()
  const address = 'https://files.example/a b/å.pdf'
  const results = Promise.all([1, 2].map(() => attachments.downloadAttachment(address, '../rapport.pdf')))
  const own = begin(['blob:zelto://app/1'])
  const [first, second] = [begin([asked[0]!, 'https://elsewhere.example/1']), begin([asked[1]!])]
  expect([first.item.path, second.item.path]).toEqual(['_rapport.pdf', '_rapport (2).pdf'].map(downloaded))
  // What a page saves by itself asks nobody where, either.
  expect([own.item.path, begin(['blob:zelto://app/2']).item.path]).toEqual(['foreslått.pdf', 'foreslått (2).pdf'].map(downloaded))
  second.end('interrupted')
  first.end()
  expect([(await results).toSorted(), did]).toEqual([[false, true], [`reveal ${downloaded('_rapport.pdf')}`]])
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
  const result = attachments.downloadAttachment('https://files.example/1', '')
  expect(begin(asked).item.path).toBe(downloaded('foreslått.pdf'))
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
  expect(showPanel.mock.lastCall).toMatchObject([{}, { defaultPath: downloaded('_.._.ssh_config') }])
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
