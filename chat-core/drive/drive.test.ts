import { expect, test } from 'vitest'
import { getDriveFile } from '../api/drive.ts'
import type { PickedFile } from '../api/types.ts'
import type { ChatStore } from '../chat/chatStore.ts'
import { createWire, INGRID, JONAS, sessionOf } from '../chat/testing/client.ts'
import { fastClock } from '../chat/testing/clock.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { createDriveStore } from './driveStore.ts'
import { probeDrive } from './probing.ts'
import { createDriveSortStore } from './sorting.ts'
import type { DriveStore } from './state.ts'

const office = withWorkspace()

function follow(chat: ChatStore) {
  const driveSort = createDriveSortStore()
  const notices = createNoticeStore()
  const drive = createDriveStore(chat, { driveSort, notices })
  return { chat, drive, driveSort, notices }
}

/** Somebody's files, with a room open and its list loaded. */
async function openRoom(email: string, name = 'Felles') {
  const wire = createWire(office.workspace, email)
  const stores = follow(await office.signIn(email, { fetch: wire.fetch }))
  const { drive } = stores
  await drive.getState().refreshSpaces()
  drive.getState().selectSpace(drive.getState().spaces.find(space => space.name === name)!.space_id)
  await loaded(drive)
  return { ...stores, wire }
}

const loaded = (drive: DriveStore) => eventually(() => expect(drive.getState()).toMatchObject({ loading: false, loaded: true }))

async function enter(drive: DriveStore, name: string) {
  drive.getState().openFolder(drive.getState().folders.find(folder => folder.name === name)!)
  await loaded(drive)
}

const titles = (drive: DriveStore) => drive.getState().files.map(file => file.title)
const picked = (name: string, text = name): PickedFile =>
  ({ blob: new File([text], name, { type: 'text/plain', lastModified: 1 }), name, type: 'text/plain', size: text.length })

test('the rooms come by themselves once the server is back', async () => {
  const { faults } = office.workspace
  faults.add({ path: '/api/drive/spaces', status: 401, times: 2 })
  faults.add({ path: '/api/drive/spaces', status: 503, times: 2 })
  const wire = createWire(office.workspace, INGRID)
  const stores = follow(await office.signIn(INGRID, { fetch: wire.fetch }))
  probeDrive(stores, { clock: fastClock(500) })
  await eventually(() => expect(stores.drive.getState()).toMatchObject({ supported: true, spacesError: null }))
  expect(stores.drive.getState().spaces.find(space => space.space_id === stores.drive.getState().spaceId))
    .toMatchObject({ kind: 'personal' })

  // Who is refused has no Files until the server says something else.
  faults.add({ path: '/api/drive/spaces', status: 403 })
  await stores.chat.getState().adoptSession(sessionOf(JONAS))
  await eventually(() => expect(stores.drive.getState()).toMatchObject({ refused: true, supported: null, spaces: [] }))
  faults.clear()
  await eventually(() => expect(stores.drive.getState().supported).toBe(true))
})

test('a document that a link has opened stays open when the rooms come', async () => {
  const { drive } = follow(await office.signIn(INGRID))
  office.workspace.faults.add({ path: '/api/drive/spaces', delay: 30, times: 1 })
  await Promise.all([drive.getState().refreshSpaces(), drive.getState().openFile('leieavtale')])
  expect(drive.getState()).toMatchObject({ activeId: 'leieavtale', active: { file_id: 'leieavtale' } })
  expect(drive.getState().spaceId).not.toBeNull()
})

test('a person walks through folders, sorts, and finds what was trashed', async () => {
  const { drive, driveSort } = await openRoom(INGRID, 'Drift')
  await enter(drive, 'Fakturaer')
  driveSort.getState().sortBy('name')
  await eventually(() => expect(titles(drive)).toEqual(['Faktura 2.pdf', 'Faktura 3.pdf', 'Faktura 4.pdf']))
  expect(drive.getState().path.map(({ name }) => name)).toEqual(['Fakturaer'])

  drive.getState().setQuery('4')
  await drive.getState().refresh()
  await drive.getState().openFile(drive.getState().files[0]!.file_id)
  expect(await drive.getState().setTrashedState(true)).toBe(true)
  expect([titles(drive), drive.getState().active?.status]).toEqual([[], 'trashed'])
  drive.getState().closeFile()
  drive.getState().setTrashed(true)
  await loaded(drive)
  expect(titles(drive)).toEqual(['Faktura 4.pdf'])
  drive.getState().goUp(-1)
  expect(drive.getState()).toMatchObject({ path: [], query: '', trashed: true })
})

test('a new document stands in the list once, also when its own page comes', async () => {
  const { drive, driveSort } = await openRoom(INGRID, 'Drift')
  driveSort.getState().sortBy('name')
  await loaded(drive)
  const names = Array.from({ length: 60 }, (_, index) => `Notat ${index + 1}.txt`)
  expect(await drive.getState().uploadFiles(names.map(name => picked(name)))).toBe(60)
  await drive.getState().refresh()
  expect(drive.getState().files.length).toBeLessThan(60)
  await drive.getState().uploadFiles([picked('Notat 99.txt')])
  while (drive.getState().cursor) await drive.getState().loadMore()
  expect(titles(drive)).toEqual(['Notat 99.txt', ...names])
})

test('of two people who rename a document, the second one hears of it and loses nothing', async () => {
  const [ingrid, jonas] = [await openRoom(INGRID), await openRoom(JONAS)]
  await Promise.all([ingrid, jonas].map(({ drive }) => drive.getState().openFile('leieavtale')))
  expect(await ingrid.drive.getState().rename(' Leieavtale 2026 ')).toBe(true)
  expect(await jonas.drive.getState().rename('Husleie')).toBe(false)
  expect(jonas.drive.getState()).toMatchObject({
    actionError: 'Dokumentet er endret av noen andre. Åpne det på nytt og prøv igjen.',
    active: { title: 'Leieavtale Storgata 4.pdf' },
    busy: false,
  })
  await jonas.drive.getState().openFile('leieavtale')
  expect(await jonas.drive.getState().addVersion(picked('ny.txt'))).toBe(true)
  await eventually(() => expect(jonas.drive.getState().versions.map(one => one.version_no)).toEqual([4, 3, 2, 1]))
  expect(jonas.drive.getState().active).toMatchObject({ title: 'Leieavtale 2026', version_no: 4 })
})

test('a new version that fails after another account has opened is told', async () => {
  const { chat, drive, notices, wire } = await openRoom(INGRID)
  await drive.getState().openFile('leieavtale')
  office.workspace.faults.add({ path: '/versions', method: 'POST', status: 403 })
  let made: Promise<boolean> | undefined
  const answer = await wire.hold('/versions', () => (made = drive.getState().addVersion(picked('ny.txt'))))
  await chat.getState().adoptSession(sessionOf(JONAS))
  await answer()
  expect(await made).toBe(false)
  expect(notices.getState().notices.map(({ text }) => text)).toEqual(['Filer: ny.txt ble ikke lastet opp.'])
})

test('an upload whose answer was lost becomes one document when it is tried again', async () => {
  const { drive, notices, wire } = await openRoom(INGRID)
  const { faults } = office.workspace
  const told = () => notices.getState().notices.map(({ text }) => text)
  faults.add({ path: '/files', method: 'POST', cut: true, times: 1 })
  faults.add({ path: '/files', method: 'GET', status: 503, times: 1 })
  const batch = ['tapt.txt', 'neste.txt'].map(name => picked(name))
  expect(await drive.getState().uploadFiles(batch)).toBe(0)
  expect(told()).toEqual(['Filer: 2 filer ble ikke lastet opp.'])
  expect(drive.getState()).toMatchObject({ actionError: 'Fikk ikke svar fra Zelto. Prøv igjen.', upload: null })
  expect(await drive.getState().uploadFiles(['tapt.txt', 'neste.txt'].map(name => picked(name)))).toBe(2)
  await drive.getState().refresh()
  expect(titles(drive).filter(title => title === 'tapt.txt')).toHaveLength(1)
  expect([wire.count('POST'), told()]).toEqual([3, []])

  // Where the folder can be read, it has the file.
  faults.add({ path: '/files', method: 'POST', cut: true, times: 1 })
  expect(await drive.getState().uploadFiles([picked('likevel.txt')])).toBe(1)
  expect([wire.count('POST'), told()]).toEqual([4, []])
})

test('nothing of one account reaches the next', async () => {
  const { chat, drive } = await openRoom(INGRID)
  const { client } = chat.getState()
  const file = await getDriveFile(client, 'leieavtale')
  office.workspace.faults.add({ path: '/api/drive', delay: 30 })
  const late = [
    drive.getState().refresh(),
    drive.getState().openFile(file.file_id),
    drive.getState().createFolder('Ny'),
    drive.getState().uploadFiles([picked('a.txt'), picked('b.txt')]),
  ]
  await chat.getState().adoptSession(sessionOf(JONAS))
  office.workspace.faults.clear()
  await Promise.all(late)
  expect(drive.getState()).toMatchObject({
    supported: null, spaces: [], spaceId: null, files: [], folders: [], active: null, busy: false, upload: null, actionError: null,
  })
})

test('a list that comes late undoes nothing that was made or trashed meanwhile', async () => {
  const { drive, wire } = await openRoom(INGRID)
  const { createFolder, createSpace, openFile, refresh, refreshSpaces, setTrashedState } = drive.getState()
  const listLate = await wire.hold('/files', refresh)
  const [document] = drive.getState().files
  expect(await createFolder('Sommer')).toBe(true)
  await openFile(document!.file_id)
  expect(await setTrashedState(true)).toBe(true)
  await listLate()
  expect(drive.getState().folders.filter(folder => folder.name === 'Sommer')).toHaveLength(1)
  expect(titles(drive)).not.toContain(document!.title)

  const roomsLate = await wire.hold('/spaces', refreshSpaces)
  const made = await createSpace({ name: 'Prosjekt', kind: 'personal' })
  await roomsLate()
  expect(drive.getState()).toMatchObject({ spaceId: made!.space_id, spaces: expect.arrayContaining([made]) })
})
