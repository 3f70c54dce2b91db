import { expect, test, vi } from 'vitest'
import { getDriveFile, getFileContent, updateDriveFile } from '../api/drive.ts'
import { INGRID, JONAS } from '../chat/testing/client.ts'
import { fastClock } from '../chat/testing/clock.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { systemClock } from '../clock.ts'
import { downloadFiles, moveFiles, renameDriveFolder, renameFile, restoreFiles, trashFiles } from './bulk.ts'
import { createDriveCommentsStore } from './comments.ts'
import { createDriveGrantsStore } from './grants.ts'
import { watchSpaceChanges } from './spaceChanges.ts'
import { openRoom as openRoomOf } from './testing/room.ts'

const office = withWorkspace()

const openRoom = (email: string, name?: string) => openRoomOf(office, email, name)

const CONFLICT = 'Dokumentet er endret av noen andre. Åpne det på nytt og prøv igjen.'

test('of three documents one was changed elsewhere: two go, and come back', async () => {
  const room = await openRoom(INGRID)
  const files = await Promise.all(['a', 'b', 'c'].map(title => room.add(title)))
  await room.drive.getState().refresh()
  const changes = vi.fn<() => void>()
  room.drive.subscribe((state, before) => state.files !== before.files && changes())
  await updateDriveFile(room.client, files[1]!.file_id, { revision: files[1]!.revision, title: 'B' })

  const gone = await trashFiles(room, files.map(file => file.file_id))
  const error = `1 av 3 gikk ikke: ${CONFLICT}`
  expect(gone).toMatchObject({ done: 2, failed: 1, error })
  expect([room.titles(), changes.mock.calls.length]).toEqual([['b'], 1])
  expect(room.drive.getState()).toMatchObject({ actionError: error, busy: false })
  expect(await restoreFiles(room, gone.files)).toMatchObject({ done: 2, error: null })
  await eventually(() => expect(room.titles().toSorted()).toEqual(['B', 'a', 'c']))
})

test('documents move and get new names; what changes nothing asks nothing', async () => {
  const room = await openRoom(INGRID)
  const file = await room.add('a')
  await room.drive.getState().createFolder('Mappe')
  await room.drive.getState().refresh()
  const sent = () => room.wire.count('PATCH')
  expect(await renameFile(room, file.file_id, ' a ')).toBe(false)
  expect(await moveFiles(room, [file.file_id], null)).toMatchObject({ done: 0 })
  expect(sent()).toBe(0)
  const late = renameFile(room, file.file_id, 'b')
  expect(await moveFiles(room, [file.file_id], null)).toMatchObject({ done: 0 })
  expect(await late).toBe(true)
  const [folder] = room.drive.getState().folders
  expect(await moveFiles(room, [file.file_id], folder!.folder_id)).toMatchObject({ done: 1 })
  expect([room.titles(), sent()]).toEqual([[], 2])
})

type Room = Awaited<ReturnType<typeof openRoom>>

const titles = (room: Room) => room.titles()
const openOf = ({ drive }: Room) => drive.getState().active!
const folderOf = ({ drive }: Room) => drive.getState().folders[0]!
const newVersion = { name: 'ny.txt', type: 'text/plain', size: 2, blob: new Blob(['ny']) }

/** What is done to the document `a`, which is open in its second version, and to the folder beside it; and what shows then. */
const changes: [string, (room: Room) => Promise<unknown>, (room: Room) => unknown, unknown][] = [
  ['documents in the trash', room => trashFiles(room, room.drive.getState().files.map(file => file.file_id)), titles, []],
  ['a moved document', room => moveFiles(room, [openOf(room).file_id], folderOf(room).folder_id), titles, []],
  ['a new name', room => renameFile(room, openOf(room).file_id, 'b'), titles, ['b']],
  ['a new name of the open one', room => room.drive.getState().rename('b'), room => openOf(room).title, 'b'],
  ['a new version', room => room.drive.getState().addVersion(newVersion), room => openOf(room).version_no, 3],
  ['an older version that is made current', room => {
    const { active, versions } = room.drive.getState()
    return room.driveViews.getState().promoteVersion(active!.file_id, versions.at(-1)!.version_id, active!.revision)
  }, room => openOf(room).version_no, 1],
  ['a new name of a folder', room => renameDriveFolder(room, folderOf(room).folder_id, 'Ny'), room => folderOf(room).name, 'Ny'],
  ['a folder in the trash', room => room.driveViews.getState().trashFolder(folderOf(room)), folderOf, undefined],
  ['a new folder', room => room.drive.getState().createFolder('Ny'), room => folderOf(room).name, 'Ny'],
  ['a new room', room => room.drive.getState().createSpace({ name: 'Nytt', kind: 'group' }), room => room.drive.getState().spaces[0]!.name, 'Nytt'],
]

test.each(changes.flatMap(([what, ...rest]) => [[what, 'at once', ...rest], [what, 'when it is tried again', ...rest]] as const))(
  '%s whose answer got lost is found %s, and nobody else is blamed',
  async (_, moment, change, shown, expected) => {
    const room = await openRoom(INGRID)
    const { addVersion, createFolder, openFile, refresh } = room.drive.getState()
    await createFolder('Mappe')
    const { file_id: id } = await room.add('a')
    await refresh()
    await openFile(id)
    await addVersion(newVersion)
    await eventually(() => expect(room.drive.getState().versions).toHaveLength(2))
    const { faults } = office.workspace
    for (const method of ['POST', 'PATCH']) faults.add({ path: '/drive/', method, cut: true, times: 1 })
    if (moment !== 'at once') {
      faults.add({ path: '/drive/', method: 'GET', status: 503 })
      await change(room)
      expect(room.drive.getState().actionError).toContain('Fikk ikke svar fra Zelto. Prøv igjen.')
      faults.clear()
    }
    expect(await change(room)).toBeTruthy()
    expect([shown(room), room.drive.getState().actionError]).toEqual([expected, null])
  },
)

test('a web page is saved whatever it is called, a login page never', async () => {
  const room = await openRoom(INGRID)
  const saved: string[] = []
  const world = { ...room, saveDocument: async (_url: string, name: string) => void saved.push(name) }
  for (const type of ['text/html', 'text/plain']) await room.add(`som ${type.slice(5)}`, '<h1>Hei</h1>', type)
  await room.drive.getState().refresh()
  const ids = () => room.drive.getState().files.map(file => file.file_id)
  expect(await downloadFiles(world, ids())).toBe(2)
  office.workspace.faults.add({ path: '/content', status: 200, body: 'Logg inn', headers: { 'content-type': 'text/html' } })
  expect(await downloadFiles(world, ids())).toBe(1)
  expect(saved.toSorted()).toEqual(['som html', 'som html', 'som plain'])
})

test('a folder that couldn\'t be made isn\'t told as made because of a namesake', async () => {
  const room = await openRoom(INGRID)
  const { createFolder, goUp, openFolder, refresh } = room.drive.getState()
  const { faults } = office.workspace
  const fail = () => faults.add({ path: '/folders', method: 'POST', status: 503, times: 1 })
  await createFolder('2026')
  openFolder(folderOf(room))
  await createFolder('Bilag')
  goUp(-1)
  await refresh()
  fail()
  expect(await createFolder('Bilag')).toBe(false)
  // The one that stands here wasn't shown, since the list couldn't be read.
  faults.add({ path: '/files', method: 'GET', status: 503, times: 1 })
  await refresh()
  fail()
  expect(await createFolder('2026')).toBe(false)
  expect(await createFolder('Bilag')).toBe(true)
  expect(room.drive.getState().folders.map(({ name }) => name)).toContain('Bilag')
})

test('a corrected version goes up though the one before arrived without an answer', async () => {
  const room = await openRoom(INGRID)
  const { file_id: id } = await room.add('a')
  const { addVersion, openFile } = room.drive.getState()
  await openFile(id)
  const { faults } = office.workspace
  faults.add({ path: '/drive/', method: 'POST', cut: true, times: 1 })
  faults.add({ path: '/drive/', method: 'GET', status: 503, times: 1 })
  expect(await addVersion(newVersion)).toBe(false)
  expect(await addVersion({ ...newVersion, blob: new File(['NY'], 'ny.txt') })).toBe(true)
  expect(await (await getFileContent(room.client, id)).text()).toBe('NY')
})

test('what a colleague changed after an answer got lost is not changed over', async () => {
  const room = await openRoom(INGRID)
  const { file_id: id } = await room.add('a')
  await room.drive.getState().refresh()
  office.workspace.faults.add({ path: `/drive/files/${id}`, method: 'PATCH', status: 503, times: 1 })
  office.workspace.faults.add({ path: `/drive/files/${id}`, method: 'GET', status: 503, times: 1 })
  expect(await renameFile(room, id, 'b')).toBe(false)
  const { revision } = await getDriveFile(room.client, id)
  await updateDriveFile(room.client, id, { revision, title: 'Fra en kollega' })
  expect(await renameFile(room, id, 'b')).toBe(false)
  expect(room.drive.getState().actionError).toBe(CONFLICT)
})

test('comments come once each, whatever is written in between, and leave the document as it was', async () => {
  const [ingrid, hanne] = [await openRoom(INGRID), await openRoom('hanne.dahl@solbakken.example', 'Felles')]
  const file = await ingrid.add('a')
  office.workspace.core.db.transaction(() => {
    for (let number = 1; number <= 120; number++) {
      office.workspace.core.db.run(
        'INSERT INTO drive_comments (file_id, author, body, created_at) VALUES (?, ?, ?, ?)', file.file_id, JONAS, `${number}`, '',
      )
    }
  })
  await ingrid.drive.getState().refresh()
  const comments = createDriveCommentsStore(ingrid.chat, ingrid)
  const { load, loadMore, post, remove } = comments.getState()
  await load(file.file_id)
  await loadMore()
  expect(await post('121')).toBe(true)
  await loadMore()
  const numbers = () => comments.getState().comments.map(comment => Number(comment.body))
  expect(numbers().toSorted((a, b) => a - b)).toEqual(Array.from({ length: 121 }, (_, index) => index + 1))
  expect(ingrid.drive.getState().files[0]).toMatchObject({ comment_count: 121 })
  expect(await renameFile(ingrid, file.file_id, 'b')).toBe(true)

  // A removal that fails gives back the comment alone, to its place.
  const third = comments.getState().comments[2]!.comment_id
  office.workspace.faults.add({ path: `/comments/${third}`, status: 503, delay: 20, times: 2 })
  const removal = remove(third)
  expect(numbers()[2]).toBe(4)
  await post('122')
  expect(await removal).toBe(false)
  expect([numbers()[2], numbers().at(-1)]).toEqual([3, 122])

  // Only the answer is lost.
  office.workspace.faults.add({ path: `${file.file_id}/comments`, method: 'POST', cut: true, times: 1 })
  expect(await post('123')).toBe(true)
  expect([numbers().at(-1), comments.getState().error]).toEqual([123, null])
  // Nobody can look either. Whoever presses again finds it.
  office.workspace.faults.add({ path: `${file.file_id}/comments`, method: 'POST', cut: true, times: 1 })
  office.workspace.faults.add({ path: `${file.file_id}/comments`, method: 'GET', status: 503 })
  expect(await post('124')).toBe(false)
  office.workspace.faults.clear()
  expect(await post('124')).toBe(true)
  expect(office.workspace.core.db.all(`SELECT * FROM drive_comments WHERE body = '124'`)).toHaveLength(1)

  // The same with a change, and with a removal, which finds nothing more to remove.
  const [own] = comments.getState().comments.filter(({ mine }) => mine)
  for (const method of ['PATCH', 'DELETE']) office.workspace.faults.add({ path: `/comments/${own!.comment_id}`, method, cut: true, times: 1 })
  expect(await comments.getState().edit(own!.comment_id, '126')).toBe(true)
  expect(numbers()).toContain(126)
  expect(await remove(own!.comment_id)).toBe(true)
  expect([numbers().includes(126), comments.getState().error]).toEqual([false, null])

  // Another document is open by the time a slow post ends. Whoever looks back meanwhile can't post it twice.
  const { write } = comments.getState()
  write(file.file_id, '125')
  let slow = Promise.resolve(false)
  const arrive = await ingrid.wire.hold('/comments', () => (slow = post('125')))
  await load('leieavtale')
  write('leieavtale', 'Halv')
  expect(comments.getState().posting).toBe(false)
  await load(file.file_id)
  expect(comments.getState().posting).toBe(true)
  expect(await post('125')).toBe(false)
  await load('leieavtale')
  await arrive()
  expect(await slow).toBe(true)
  expect(comments.getState().comments.map(({ mine }) => mine)).toEqual([false, true, false])
  // What isn't posted yet waits for its document.
  expect(comments.getState().drafts).toEqual({ leieavtale: 'Halv' })
  expect(hanne.driveSupport.getState().comments).toBeNull()
})

test('a server without comments shows none, and is asked again after a while', async () => {
  const room = await openRoom(INGRID)
  let now = 0
  const comments = createDriveCommentsStore(room.chat, { ...room, clock: { ...systemClock, now: () => now } })
  office.workspace.faults.add({ path: '/comments', status: 404, times: 2 })
  await comments.getState().load('leieavtale')
  expect(comments.getState()).toMatchObject({ loaded: true, error: null, comments: [] })
  expect(room.driveSupport.getState().comments).toBe(false)
  const reprobe = () => comments.getState().reprobe('leieavtale')
  await Promise.all([reprobe(), reprobe()])
  expect(room.wire.count('/comments')).toBe(2)
  now += 30_000
  await reprobe()
  expect(room.driveSupport.getState().comments).toBe(true)
})

test('whoever watches a room hears of each change once, and of nothing else', async () => {
  const room = await openRoom(INGRID)
  const changed = vi.fn<() => void>()
  const told = vi.fn<() => void>()
  room.driveSupport.subscribe(told)
  const stop = watchSpaceChanges(room, room.space.space_id, changed, { clock: fastClock(1000) })
  const looks = (more: number) => {
    const from = room.wire.count('/changes')
    return eventually(() => expect(room.wire.count('/changes')).toBeGreaterThanOrEqual(from + more))
  }
  await looks(3)
  expect([changed.mock.calls.length, told.mock.calls.length]).toEqual([0, 1])
  await room.add('a')
  await looks(3)
  expect(changed).toHaveBeenCalledOnce()
  stop()
  const asked = room.wire.count('/changes')
  await new Promise(done => setTimeout(done, 50))
  expect(room.wire.count('/changes')).toBe(asked)
})

test('a colleague gets access, another role, and loses it', async () => {
  const room = await openRoom(INGRID)
  const file = await room.add('a')
  const grants = createDriveGrantsStore(room.chat, room)
  const jonas = await openRoom(JONAS)
  const open = () => getDriveFile(jonas.client, file.file_id)
  await grants.getState().load(file.file_id)
  expect(await grants.getState().add({ principal_type: 'user', email: 'ingen@a.no', role: 'reader' })).toBe(false)
  expect(grants.getState().error).toBe('Ingen i Zelto har denne e-postadressen.')
  expect(await grants.getState().add({ principal_type: 'user', email: JONAS, role: 'reader' })).toBe(true)
  expect((await open()).permissions).toEqual(['read'])
  const [grant] = grants.getState().grants
  expect(grant).toMatchObject({ principal_label: 'Jonas Berg', role: 'reader' })
  // Only the answer gets lost.
  office.workspace.faults.add({ path: '/grants', method: 'POST', cut: true, times: 2 })
  expect(await grants.getState().add({ principal_type: 'user', email: 'hanne.dahl@solbakken.example', role: 'reader' })).toBe(true)
  expect(await grants.getState().add({ ...grant!, role: 'commenter' })).toBe(true)
  expect(grants.getState().grants.map(({ role }) => role).toSorted()).toEqual(['commenter', 'reader'])
  await grants.getState().remove(grants.getState().grants.find(one => one.grant_id !== grant!.grant_id)!.grant_id)
  expect(await grants.getState().add({ ...grant!, role: 'contributor' })).toBe(true)
  expect((await open()).permissions).toContain('write')
  await eventually(() => expect(grants.getState()).toMatchObject({ grants: [{ role: 'contributor' }], loading: false }))
  office.workspace.faults.add({ path: `/grants/${grant!.grant_id}`, method: 'DELETE', cut: true, times: 1 })
  expect(await grants.getState().remove(grant!.grant_id)).toBe(true)
  await expect(open()).rejects.toMatchObject({ status: 404 })
  expect(room.driveUserNames.getState().names.get(grant!.principal_id)).toBe('Jonas Berg')
})

test('access that couldn\'t be given isn\'t told as given where nobody knows who had some before', async () => {
  const room = await openRoom(INGRID)
  const file = await room.add('a')
  const grants = createDriveGrantsStore(room.chat, room)
  const { add, load } = grants.getState()
  await load(file.file_id)
  await add({ principal_type: 'user', email: JONAS, role: 'reader' })
  const { faults } = office.workspace
  // The list fails twice, then the access itself; the next look works.
  faults.add({ path: '/grants', method: 'GET', status: 503, times: 2 })
  faults.add({ path: '/grants', method: 'POST', status: 503, times: 1 })
  await load(file.file_id)
  expect(await add({ principal_type: 'user', email: 'hanne.dahl@solbakken.example', role: 'reader' })).toBe(false)
  expect(grants.getState().error).toBe('Filer er ikke tilgjengelig akkurat nå. Prøv igjen om litt.')
  // Only the answer gets lost, for somebody who had another role.
  faults.add({ path: '/grants', method: 'POST', cut: true, times: 1 })
  expect(await add({ principal_type: 'user', email: JONAS, role: 'manager' })).toBe(true)
})
