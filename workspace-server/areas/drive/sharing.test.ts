/*
 * Tests drive sharing from the outside, by requests to a whole workspace: resumed uploads,
 * comments, cards in conversations, public links and thumbnails. Each test gets a fresh workspace
 * with the example data, a caller for Ingrid and the id of her personal room, so files added in
 * one test are not seen in the next. Other people come in as callers of their own, which is how
 * access is checked. Time moves by advancing the workspace's clock, and lost answers come from its
 * list of faults.
 */
import sharp from 'sharp'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createCaller } from '../../testing/caller.ts'
import { createDriveCaller, form, roomOf, type Call } from '../../testing/drive.ts'
import { createWorkspace, type Workspace } from '../../workspace.ts'

let workspace: Workspace
let ingrid: Call
let room: string
beforeEach(async () => {
  workspace = createWorkspace()
  ingrid = createDriveCaller(workspace, 'Ingrid')
  room = await roomOf(ingrid, 'Mine filer')
})
afterEach(() => workspace.close())

test('an upload goes on where it was cut, and becomes one file', async () => {
  const bytes = new TextEncoder().encode('Rundstykker til hotellet')
  const about = { filename: 'ordre.txt', mime_type: 'text/plain', byte_size: bytes.length, folder_id: null }
  // Called twice in this test with the same key; the second call must find the first upload and
  // not open a new one.
  const start = () => ingrid('POST', `/spaces/${room}/uploads`, about, { 'Idempotency-Key': 'u1' })
  const { upload_id: id } = await start()
  // `to` is exclusive, while the header names the last byte sent: `put(0, 10)` says 'bytes
  // 0-9/24'.
  const put = (from: number, to: number) =>
    ingrid('PUT', `/uploads/${id}`, bytes.slice(from, to), {
      'Content-Range': `bytes ${from}-${to - 1}/${bytes.length}`,
    })
  expect((await put(0, 10)).received).toBe(10)
  // Only 10 bytes are in, so a part that starts at 14 would leave a gap. It is refused, and so is
  // completing too early.
  expect((await put(14, 20)).status).toBe(503)
  expect((await ingrid('POST', `/uploads/${id}/complete`, {})).status).toBe(503)

  // The answer to this part is lost, so it comes again.
  workspace.faults.add({ path: '/uploads/', method: 'PUT', cut: true, times: 1 })
  // The fault cuts the answer and not the work: the server has 18 bytes although the caller saw a
  // failure.
  await expect(put(10, 18)).rejects.toThrow('fetch failed')
  expect(await ingrid('GET', `/uploads/${id}`)).toMatchObject({ status: 'open', received: 18 })
  // Sending the same part again is accepted and not counted twice, so the total stays at 18.
  expect((await put(10, 18)).received).toBe(18)
  expect((await put(18, bytes.length)).received).toBe(bytes.length)
  // Somebody else's upload answers as if it did not exist.
  expect((await createDriveCaller(workspace, 'Jonas')('GET', `/uploads/${id}`)).status).toBe(404)

  const { file } = await ingrid('POST', `/uploads/${id}/complete`, {})
  // Completing again gives the same file, so a client that lost the answer can simply repeat the
  // call.
  expect((await ingrid('POST', `/uploads/${id}/complete`, {})).file).toEqual(file)
  expect(await start()).toMatchObject({ upload_id: id, received: bytes.length })
  // The key also holds across the two ways of uploading. The form's content 'x' is dropped, and
  // the file read below still has the first text.
  const byForm = await ingrid('POST', `/spaces/${room}/files`, form('ordre.txt', 'x'), { 'Idempotency-Key': 'u1' })
  expect(byForm.file.file_id).toBe(file.file_id)
  const content = await createCaller(workspace, 'Ingrid').fetch(`/api/drive/files/${file.file_id}/content`)
  expect(await content.text()).toBe('Rundstykker til hotellet')
})

test('what is said about a file leaves its revision alone, and moves the room for whoever watches it', async () => {
  const { file } = await ingrid('POST', `/spaces/${room}/files`, form('notat.txt', 'x'))
  const path = `/files/${file.file_id}`
  // Taken before the comments and the favourite, to show that they move the room's cursor while
  // the file's revision stands still.
  const { cursor } = await ingrid('GET', `/spaces/${room}/changes`)
  for (const body of ['En', 'To', 'Tre']) await ingrid('POST', `${path}/comments`, { body })
  await ingrid('POST', `${path}/favorite`, {})
  expect((await ingrid('GET', `/spaces/${room}/changes`)).cursor).not.toBe(cursor)
  expect((await ingrid('GET', path)).file).toMatchObject({ revision: file.revision, comment_count: 3, favorite: true })

  const first = await ingrid('GET', `${path}/comments?limit=2`)
  // Three comments with a limit of 2 make pages of two and one. The last page has a null cursor.
  const second = await ingrid('GET', `${path}/comments?limit=2&cursor=${first.next_cursor}`)
  const said = [...first.comments, ...second.comments]
  expect([said.map(comment => comment.body), second.next_cursor]).toEqual([['En', 'To', 'Tre'], null])

  const marte = createDriveCaller(workspace, 'Marte')
  const { comments } = await marte('GET', '/files/leieavtale/comments')
  // Marte may read the lease's comments through her grant, but has written none of them, so
  // changing one is refused.
  expect((await marte('PATCH', `/files/leieavtale/comments/${comments[0].comment_id}`, { body: 'Nei' })).status).toBe(403)
})

test('a document in a conversation is a card that opens for those who were given access', async () => {
  const { file } = await ingrid('POST', `/spaces/${room}/files`, form('pris.txt', 'x'))
  const { id } = workspace.core.conversations.rows(createCaller(workspace, 'Ingrid').email, { company: 'solbakken' })
    .map(row => ({ id: row.conversation_id, title: row.title }))
    .find(row => row.title === 'Fredagskake')!
  // 'existing' leaves access as it was; 'participants' also lets the members of the conversation
  // read the file.
  const share = (grant_mode: string) =>
    ingrid('POST', `/files/${file.file_id}/share-to-chat?company=solbakken`, { conversation_id: id, grant_mode })
  const jonas = createDriveCaller(workspace, 'Jonas')
  const listed = async (type = '') => {
    const { items } = await createCaller(workspace, 'Jonas').get(`/conversations/${id}/files?company=solbakken&type=${type}`)
    return items.filter((item: any) => item.kind === 'drive')
  }

  const { message_seq } = await share('existing')
  // Without access Jonas still sees that a card is there, but under the neutral name 'Dokument'
  // and not the file's own.
  expect((await jonas('GET', `/files/${file.file_id}`)).status).toBe(404)
  expect(await listed()).toMatchObject([
    { available: false, name: 'Dokument', drive_file_id: file.file_id, message_seq },
  ])
  await share('participants')
  expect((await jonas('GET', `/files/${file.file_id}`)).file.permissions).toEqual(['read'])
  // The file has been shared twice by now, so two cards are expected. The empty object matches
  // whatever the second one holds, but the length of the list still counts.
  expect(await listed('doc')).toMatchObject([{ available: true, name: 'pris.txt' }, {}])
  expect(await listed('image')).toEqual([])
  expect((await jonas('GET', '/shared-with-me')).files[0]).toMatchObject({ title: 'pris.txt', shared_by: 'Ingrid Aune' })
  expect((await jonas('GET', `/files/${file.file_id}/shared-in`)).conversations).toMatchObject([{ title: 'Fredagskake' }])

  const attachment = `/conversations/${id}/messages/${message_seq}/attachments/0?company=solbakken`
  // Even with access to the file, Jonas cannot fetch a card through the address for message
  // attachments.
  expect(await createCaller(workspace, 'Jonas').status('GET', attachment)).toBe(404)
})

test('a public link shows the file to anybody until it is turned off or runs out', async () => {
  const body = new FormData()
  body.set('file', new File(['<h1>Meny</h1>'], 'meny.html', { type: 'text/html' }))
  const { file } = await ingrid('POST', `/spaces/${room}/files`, body)
  const path = `/files/${file.file_id}/public-link`
  // Asks without a caller, as somebody who is not logged in would.
  const open = async (url: string) => (await workspace.fetch(new Request(url))).status
  const first = await ingrid('POST', path, {})
  const page = await (await workspace.fetch(new Request(first.url))).text()
  // The link opens a page that shows the file in a frame. The file itself comes from the frame's
  // address, with a policy that sandboxes it.
  const shown = await workspace.fetch(new Request(/<iframe src="([^"]+)"/.exec(page)![1]!))
  expect(await shown.text()).toBe('<h1>Meny</h1>')
  expect(shown.headers.get('content-security-policy')).toMatch(/^sandbox/)

  // The newest link comes first in the list.
  workspace.core.clock.advance(1)
  const second = await ingrid('POST', path, { days: 7 })
  // Making a second link turns the first one off.
  expect([await open(first.url), await open(second.url)]).toEqual([410, 200])
  expect((await ingrid('GET', `${path}/${second.link.link_id}/url`)).url).toBe(second.url)
  // The last character is swapped for another one, 'B' if it was 'A' and otherwise 'A', so the
  // address surely differs.
  expect(await open(second.url.replace(/.$/, second.url.endsWith('A') ? 'B' : 'A'))).toBe(410)
  // Eight days on, past the seven that the second link was given.
  workspace.core.clock.advance(8 * 24 * 3_600_000)
  expect(await open(second.url)).toBe(410)
  const { links } = await ingrid('GET', path)
  expect(links.map((link: any) => link.status)).toEqual(['active', 'revoked'])
})

test('a picture gets a small one, turned the way it was taken; what is no picture has none', async () => {
  const blue = { r: 0, g: 0, b: 255 }
  // The stored picture lies on its side, 600 by 400, red on the left and blue on the right.
  // Orientation 6 tells a viewer to turn it a quarter clockwise, which brings red to the top.
  const taken = sharp({ create: { width: 600, height: 400, channels: 3, background: blue } })
    .composite([{ input: { create: { width: 300, height: 400, channels: 3, background: 'red' } }, left: 0, top: 0 }])
    .withMetadata({ orientation: 6 })
  const { fetch } = createCaller(workspace, 'Ingrid')
  const add = async (name: string, type: string, bytes: Uint8Array<ArrayBuffer>) => {
    const body = new FormData()
    body.set('file', new File([bytes], name, { type }))
    const { file } = await ingrid('POST', `/spaces/${room}/files`, body)
    // Gives back a function, so one uploaded file can be asked for in several sizes.
    return (size: number) => fetch(`/api/drive/files/${file.file_id}/thumbnail?size=${size}`)
  }
  const photo = await add('kake.jpg', 'image/jpeg', new Uint8Array(await taken.jpeg().toBuffer()))
  // Two requests at once for a thumbnail that has not been asked for before; neither may fail.
  const [small] = await Promise.all([photo(160), photo(160)])
  const { data, info } = await sharp(await small.arrayBuffer()).raw().toBuffer({ resolveWithObject: true })
  // The picture is oblong and the thumbnail square.
  expect([info.width, info.height]).toEqual([160, 160])
  // Its left half was red, which is the upper one after a turn to the right.
  expect(data[0]).toBeGreaterThan(200)
  // The last byte belongs to the lower right pixel and is its blue value when there are three
  // channels.
  expect(data.at(-1)).toBeGreaterThan(200)
  // The type says PNG but the bytes are none: the upload goes through, and only the thumbnail is
  // missing.
  expect((await (await add('ødelagt.png', 'image/png', new Uint8Array([1, 2, 3])))(480)).status).toBe(404)
  expect((await (await add('notat.txt', 'text/plain', new Uint8Array([65])))(160)).status).toBe(404)
})
