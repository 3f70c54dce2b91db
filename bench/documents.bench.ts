/** What documents cost beside their screens: lists, small pictures, news, and uploads that are cut. */
import { getDriveFile, getThumbnail, listSpaceFiles } from '../chat-core/api/drive.ts'
import type { DriveFile } from '../chat-core/api/driveRecords.ts'
import { signIn } from '../chat-core/chat/testing/client.ts'
import { fastClock } from '../chat-core/chat/testing/clock.ts'
import { createDriveStore } from '../chat-core/drive/driveStore.ts'
import { createDriveSortStore } from '../chat-core/drive/sorting.ts'
import { watchSpaceChanges } from '../chat-core/drive/spaceChanges.ts'
import { createDriveSupportStore } from '../chat-core/drive/support.ts'
import { createThumbnailCache } from '../chat-core/drive/thumbnails.ts'
import { createUploadQueue } from '../chat-core/drive/uploadQueue.ts'
import { createDriveUserNames } from '../chat-core/drive/userNames.ts'
import { createDriveViewsStore } from '../chat-core/drive/views.ts'
import { createNoticeStore } from '../chat-core/notices/notices.ts'
import { photo } from '../workspace-server/sample/files.ts'
import { createWorkspace } from '../workspace-server/workspace.ts'
import type { Measurement } from './measurement.ts'

/**
 * Has to be a multiple of 25, since the pictures are asked for in groups of that size.
 */
const PICTURES = 1000
const ROWS_EACH = 3

/**
 * Sets up one signed-in client and one room that the four measurements share. Three of them lay a
 * counting fetcher over the client's present one and leave it there, so they must run one after
 * another, as the list at the end does.
 */
export default async function measureDocuments(): Promise<Measurement[]> {
  const workspace = createWorkspace({ seed: 'full' })
  const chat = await signIn(workspace, workspace.people[0]!.email)
  const { client } = chat.getState()
  const drive = createDriveStore(chat, { driveSort: createDriveSortStore(), notices: createNoticeStore() })
  await drive.getState().refreshSpaces()
  const space = drive.getState().spaces.find(({ name }) => name === 'Felles')!.space_id

  /** Milliseconds for the first page of a folder, the middle one of many tries. */
  async function firstPage(folderId: string): Promise<number> {
    const times: number[] = []
    for (let round = 0; round < 60; round += 1) {
      const began = performance.now()
      await listSpaceFiles(client, space, { folderId, sort: 'name', dir: 'asc' })
      times.push(performance.now() - began)
    }
    // Needs the comparison, because a sort without one orders numbers as text. Of 60 sorted times,
    // index 30 is the upper of the two in the middle, so a few slow tries don't move the result.
    return times.toSorted((a, b) => a - b)[30]!
  }

  // Times the same request for a small and a large folder in the same room and judges only their
  // ratio, which depends less on the speed of the machine than milliseconds would.
  async function comparePages(): Promise<Measurement> {
    const { folders } = await listSpaceFiles(client, space)
    const large = folders.find(({ name }) => name === 'Bildearkiv')!.folder_id
    const { db } = workspace.core
    db.run(`INSERT INTO drive_folders (id, space_id, place, name, name_key, search) VALUES ('f', ?, ?, 'F', 'f', 'f')`, space, space)
    // Takes the last 50 by name out of the large folder itself, so that both folders hold the same
    // kind of rows. The place of a file is the id of its folder; for a folder directly in the room
    // it is the id of the room.
    const some = `(SELECT id FROM drive_files WHERE place = ? ORDER BY name_key DESC LIMIT 50)`
    db.run(`UPDATE drive_files SET place = 'f' WHERE id IN ${some}`, large)
    const small = await firstPage('f')
    const ratio = (await firstPage(large)) / small
    return {
      what: 'first page of a folder of 10,000 documents, sorted by name',
      value: `${ratio.toFixed(2)} times that of a folder of 50`,
      aim: 'at most 1.3',
      reached: ratio <= 1.3,
    }
  }

  // Counts fetches and newly stored bodies while several rows ask for the same picture, and checks
  // on the way whether another request still gets through.
  async function fetchThumbnails(): Promise<Measurement> {
    const { bodies, db } = workspace.core
    const files = db.all<{ id: string; version_id: string }>(
      `SELECT id, version_id FROM drive_files WHERE mime_type = 'image/png' LIMIT ?`, PICTURES,
    )
    // Gives each version a body of its own, stored under the version's id. This comes before put
    // is wrapped, so these writes are not counted as thumbnails.
    for (const [index, { version_id: version }] of files.entries()) {
      bodies.put(version, photo('a.png', index / PICTURES).bytes)
      db.run('UPDATE drive_versions SET body = id WHERE id = ?', version)
    }
    let [fetched, made] = [0, 0]
    // Takes the original function out before the next line replaces it. The wrapper would
    // otherwise call itself without end.
    const { put } = bodies
    bodies.put = (id, bytes) => {
      made += 1
      put(id, bytes)
    }
    const transport = client.fetcher!
    client.setFetcher((url, init) => {
      if (url.includes('/thumbnail')) fetched += 1
      return transport(url, init)
    })
    const pictures = files.map(({ id, version_id }): DriveFile =>
      ({ file_id: id, current_version_id: version_id, space_id: space, filename: 'a.png', mime_type: 'image/png', revision: 1 }))
    // The first one brings the code that draws them.
    await getThumbnail(client, files[0]!.id, { size: 480 })
    ;[fetched, made] = [0, 0]
    // Made after the counters are set back to 0. The picture fetched for warming up went past this
    // cache, so it still has to be fetched for the rows, at another size.
    const cache = createThumbnailCache(chat)
    let overtaken = 0
    // As many as a fast wheel brings at once.
    const groups = Array.from({ length: PICTURES / 25 }, (_, index) => pictures.slice(index * 25, index * 25 + 25))
    // Forty groups of 25 pictures, three rows for each picture: 75 requests to the cache at once.
    // Without sharing between rows, the whole run would come to 3,000 fetches.
    for (const group of groups) {
      let isDone = false
      const shown = Promise.all(group.flatMap(picture =>
        Array.from({ length: ROWS_EACH }, () => cache.acquire(picture, 160, new AbortController().signal))))
        .then(() => (isDone = true))
      // Sent while the thumbnails of the group are under way. If its answer comes before the last
      // of them, isDone is still false and the group counts as overtaken.
      await getDriveFile(client, 'leieavtale')
      if (!isDone) overtaken += 1
      // Keeps the groups apart, so that a slow one can't hold up the request measured in the next.
      await shown
    }
    // The aim of 95 % allows two of the 40 groups to fail: 38 give 0.95, while 37 give 0.925.
    const share = overtaken / groups.length
    return {
      what: `thumbnails of ${PICTURES} pictures, asked for by ${ROWS_EACH} rows each`,
      value: `${fetched} fetched, ${made} made, overtaken by ${Math.round(share * 100)} % of other requests`,
      aim: `${PICTURES}, ${PICTURES}, at least 95 %`,
      reached: fetched === PICTURES && made === PICTURES && share >= 0.95,
    }
  }

  // Counts two things in one number: calls that report news in the room, and changes of the two
  // stores. Both should stay at 0 when nothing happens.
  async function watch(): Promise<Measurement> {
    const driveSupport = createDriveSupportStore(chat)
    let [told, looks] = [0, 0]
    const transport = client.fetcher!
    client.setFetcher((url, init) => {
      // Takes every request of this client for a look, whatever its address.
      looks += 1
      return transport(url, init)
    })
    const stop = watchSpaceChanges({ chat, driveSupport }, space, () => (told += 1), { clock: fastClock(2000) })
    // Lets three looks go by before the stores are subscribed to, so that changes from starting up
    // don't count. The loop has no time limit: if the watcher stopped asking, it would wait on.
    while (looks < 3) await new Promise(done => setTimeout(done, 10))
    const stops = [drive, driveSupport].map(store => store.subscribe(() => (told += 1)))
    while (looks < 50) await new Promise(done => setTimeout(done, 10))
    stop()
    for (const end of stops) end()
    return {
      what: 'changes of stores while a room without news is watched',
      value: `${told} in ${looks} looks`,
      aim: '0',
      reached: told === 0,
    }
  }

  // Uploads 64 MiB through a fetcher that breaks once, and works out from the bytes sent how much
  // had to be repeated.
  async function cutUpload(): Promise<Measurement> {
    const size = 64 * 2 ** 20
    let [sent, pieces] = [0, 0]
    const transport = client.fetcher!
    client.setFetcher(async (url, init) => {
      // Only the PUT requests carry pieces. The others pass uncounted, so that the cut hits the
      // upload itself.
      if (init.method !== 'PUT') return transport(url, init)
      const piece = init.body as Blob
      sent += piece.size
      // Counts first and compares then, so just the eighth PUT is cut. The server gets half of its
      // bytes, while the client sees the kind of error that fetch gives when the network fails.
      if (++pieces !== 8) return transport(url, init)
      // Half of it arrives.
      await transport(url, { ...init, body: piece.slice(0, piece.size / 2) })
      throw new TypeError('fetch failed')
    })
    const driveViews = createDriveViewsStore(chat, { drive, driveUserNames: createDriveUserNames(chat) })
    const uploads = createUploadQueue(chat, { drive, driveViews, notices: createNoticeStore() })
    const blob = new Blob([new Uint8Array(size)])
    uploads.getState().add([{ blob, name: 'film.bin', type: '', size }], { spaceId: space, folderId: null })
    while (uploads.getState().items[0]!.status !== 'done') await new Promise(done => setTimeout(done, 50))
    // The cut piece is counted at its full size, though half of it arrived. With pieces of 4 MiB,
    // 17 requests make 68 MiB, and (68 - 64) / 4 is 1. Going on from the half that arrived would
    // give 0.5.
    const twice = (sent - size) / (4 * 2 ** 20)
    return {
      what: 'pieces that are sent twice when an upload is cut in the middle',
      value: `${twice}`,
      aim: 'at most 1',
      reached: twice <= 1,
    }
  }

  try {
    // The list is worked through from left to right, each measurement awaited before the next. The
    // page times come first, before any counting fetcher lies over the client.
    return [await comparePages(), await watch(), await cutUpload(), await fetchThumbnails()]
  } finally {
    chat.getState().close()
    workspace.close()
  }
}
