import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getDriveFile } from '../api/drive.ts'
import type { DriveFile } from '../api/driveRecords.ts'
import { INGRID } from '../chat/testing/client.ts'
import { withWorkspace } from '../chat/testing/office.ts'
import { openRoom as openRoomOf } from './testing/room.ts'
import { createThumbnailCache } from './thumbnails.ts'

const office = withWorkspace()

const openRoom = (email: string, name?: string) => openRoomOf(office, email, name)

const revoked: string[] = []
beforeEach(() => {
  revoked.length = 0
  let made = 0
  vi.spyOn(URL, 'createObjectURL').mockImplementation(() => `blob:${++made}`)
  vi.spyOn(URL, 'revokeObjectURL').mockImplementation(url => void revoked.push(url))
})
afterEach(() => vi.restoreAllMocks())

test('each is fetched once for all that show it, and only the last one to go ends the fetch', async () => {
  const room = await openRoom(INGRID, 'Felles')
  const cache = createThumbnailCache(room.chat)
  const [cake] = office.workspace.core.db.all<{ file_id: string }>(
    `SELECT id AS file_id FROM drive_files WHERE mime_type = 'image/png'`,
  )
  const file = await getDriveFile(room.client, cake!.file_id)
  const [first, second, third] = [new AbortController(), new AbortController(), new AbortController()]
  const asked = [first, second].map(({ signal }) => cache.acquire(file, 160, signal))
  first.abort()
  expect(await asked[0]).toBeNull()
  const picture = (await asked[1])!
  expect((await cache.acquire(file, 160, third.signal))!.url).toBe(picture.url)
  expect(room.wire.count('/thumbnail')).toBe(1)

  office.workspace.faults.add({ path: '/thumbnail', delay: 20 })
  const given = cache.acquire(file, 480, third.signal)
  third.abort()
  expect(await given).toBeNull()
  office.workspace.faults.clear()
  expect(await cache.acquire(file, 480, second.signal)).not.toBeNull()
  expect(room.wire.count('/thumbnail')).toBe(3)
})

test('a document without one is asked about once, and two hundred unused ones are kept', async () => {
  const room = await openRoom(INGRID)
  const transport = vi.fn<() => Promise<Response>>(async () => new Response('x'))
  room.client.setFetcher(transport)
  const cache = createThumbnailCache(room.chat)
  const acquire = (file: DriveFile) => cache.acquire(file, 160, new AbortController().signal)
  const picture = (id: number): DriveFile =>
    ({ file_id: `${id}`, space_id: 's', filename: 'a.png', mime_type: 'image/png', revision: 1 })
  const shown = await Promise.all(Array.from({ length: 250 }, (_, id) => acquire(picture(id))))
  expect(revoked).toEqual([])
  for (const thumbnail of shown) thumbnail!.release()
  expect(revoked).toHaveLength(50)
  expect(revoked[0]).toBe(shown[0]!.url)

  transport.mockClear()
  transport.mockImplementation(async () => new Response(null, { status: 404 }))
  expect(await acquire(picture(900))).toBeNull()
  expect(await acquire(picture(900))).toBeNull()
  expect(await acquire({ ...picture(901), has_thumbnail: false })).toBeNull()
  expect(transport).toHaveBeenCalledOnce()
})
