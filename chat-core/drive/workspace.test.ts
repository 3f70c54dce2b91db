/*
 * Runs the drive workspace against a test office and checks what a person would see after each
 * action: rows, selection, overlay, notice and error. A helper builds the stores around one room;
 * faults and held answers in the office then bring about delays, refusals and overlapping
 * requests. Work that hands back no promise is waited for by polling. The last tests need no
 * office and call the rules for verbs, labels, move targets and arrow keys directly.
 */
import { expect, test, vi } from 'vitest'
import { updateDriveFile } from '../api/drive.ts'
import type { DriveFile, DriveSpace } from '../api/driveRecords.ts'
import { INGRID, JONAS } from '../chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import type { SaveDocument } from '../documents/saving.ts'
import { createDriveSelectionStore, stepSelection } from './selection.ts'
import { openRoom } from './testing/room.ts'
import {
  fileActionLabel, fileActionsFor, folderActionsFor, moveTargetsFor, multiSelectionActions, selectionSummary,
} from './verbs.ts'
import { createDriveWorkspaceStore } from './workspace.ts'

const office = withWorkspace()
const surface = { hasInspector: true }

/**
 * Puts a selection store and a workspace around the stores of one room. `ids` and `notice` are
 * functions, so that each call reads the state of that moment.
 */
async function openWorkspace(email = INGRID, room?: string, saveDocument?: SaveDocument) {
  const stores = await openRoom(office, email, room)
  const driveSelection = createDriveSelectionStore()
  const workspace = createDriveWorkspaceStore(stores.chat, { ...stores, driveSelection, saveDocument })
  const ids = () => stores.drive.getState().files.map(file => file.file_id)
  const notice = () => workspace.getState().notice
  return { ...stores, driveSelection, workspace, ids, notice }
}

test('news of a room take neither the place nor the selection of somebody who has scrolled far down', async () => {
  const { add, client, drive, driveSelection, ids, titles, wire, workspace } = await openWorkspace()
  for (let count = 1; count <= 230; count += 1) await add(`Notat ${count}`)
  await drive.getState().refresh()
  // Each round brings in one more page, until a null cursor says that the list has been read to
  // its end.
  while (drive.getState().cursor) await drive.getState().loadMore()
  const before = drive.getState().files
  driveSelection.getState().set(ids().slice(100, 160))

  const renamed = before[10]!
  await updateDriveFile(client, renamed.file_id, { revision: renamed.revision, title: 'Nytt navn' })
  // Of two changes within one millisecond, either may stand on top.
  office.workspace.core.clock.advance(1)
  await add('Fra en kollega')
  // The log is emptied so that the count below covers the renewal alone.
  wire.calls.length = 0
  await drive.getState().renew()
  // The 230 listed rows are read anew in two requests. One document was added, which makes 231,
  // and the renamed one has moved from index 10 to just below it.
  expect(wire.count('/files')).toBe(2)
  expect(titles().slice(0, 2)).toEqual(['Fra en kollega', 'Nytt navn'])
  expect(ids()).toHaveLength(231)
  expect(driveSelection.getState().selected).toHaveLength(60)
  // Rows without news aren't drawn again.
  expect(drive.getState().files).toContain(before[200])

  // A document that goes while the list is read anew doesn't come back.
  office.workspace.faults.add({ path: '/files', method: 'GET', delay: 20 })
  // Not awaited, so that the trashing runs while the delayed answer is under way.
  const renewal = drive.getState().renew()
  await workspace.getState().runFileVerb('trash', ids().slice(0, 1), surface)
  await renewal
  expect(titles()[0]).toBe('Nytt navn')
})

test('what was trashed comes back with one press, also in a list across rooms', async () => {
  const { add, driveViews, driveSelection, notice, workspace } = await openWorkspace()
  for (const title of ['en', 'to', 'tre']) await add(title)
  // The view changes at once, but its rows come later, and `open` returns no promise to wait for.
  driveViews.getState().open('recent')
  const listed = () => driveViews.getState().files.map(file => file.title)
  await eventually(() => expect(listed()).toEqual(expect.arrayContaining(['en', 'to', 'tre'])))
  const wanted = driveViews.getState().files.filter(file => file.title !== 'to').slice(0, 2).map(file => file.file_id)
  driveSelection.getState().set(wanted)
  await workspace.getState().runFileVerb('trash', wanted, surface)
  expect([notice()?.text, driveSelection.getState().selected]).toEqual(['2 dokumenter lagt i papirkurven', []])
  expect(listed()).not.toContain('tre')
  // The undo starts the restoring and then a renewal of the view without handing back a promise,
  // so the rows are polled for.
  notice()!.undo!()
  await eventually(() => expect(listed()).toEqual(expect.arrayContaining(['en', 'to', 'tre'])))
})

test('whoever gives a document a new name while others go to the trash keeps the field', async () => {
  const { add, drive, driveSelection, ids, wire, workspace } = await openWorkspace()
  for (const title of ['en', 'to']) await add(title)
  await drive.getState().refresh()
  const [first, second] = ids()
  // The answer to the trashing is held back until `arrive` is called. By then the rename has
  // selected the second document and opened its field, and the clearing that follows a finished
  // trashing must leave both alone.
  const arrive = await wire.hold('/trash', () => workspace.getState().runFileVerb('trash', [first!], surface))
  await workspace.getState().runFileVerb('rename', [second!], surface)
  await arrive()
  expect(ids()).toEqual([second])
  expect(driveSelection.getState()).toMatchObject({ selected: [second], renaming: { id: second } })
})

test('a document that can\'t be saved to disk says why', async () => {
  const { add, drive, ids, notice, workspace } = await openWorkspace()
  await add('Lønnsliste')
  await drive.getState().refresh()
  // The refusal comes once. A single document shows no running notice, so after the failure there
  // is only the error.
  office.workspace.faults.add({ path: '/content', status: 403, times: 1 })
  await workspace.getState().runFileVerb('download', ids(), surface)
  expect([drive.getState().actionError, notice()]).toEqual(['Du har ikke tilgang til dette i Filer.', null])
})

test('only documents that are on the disk are told as downloaded', async () => {
  const disk: string[] = []
  // The saver reads this at each call, so reassigning it later changes which names fail.
  let isFull = ['to']
  const { add, drive, ids, notice, workspace } = await openWorkspace(INGRID, undefined, async (_url, name) => {
    if (isFull.includes(name)) throw new Error('full')
    disk.push(name)
  })
  for (const title of ['en', 'to', 'tre']) await add(title)
  await drive.getState().refresh()
  const downloads = workspace.getState().runFileVerb('download', ids(), surface)
  // The running notice is set before the first wait inside the download, so it can be seen while
  // the promise is still open.
  expect(notice()?.text).toBe('Laster ned 3 dokumenter …')
  // The second press finds all three ids already on their way and ends at once. Otherwise 'en' and
  // 'tre' would each reach the disk twice.
  await Promise.all([downloads, workspace.getState().runFileVerb('download', ids(), surface)])
  expect([disk.toSorted(), notice()?.text, drive.getState().actionError])
    .toEqual([['en', 'tre'], '2 dokumenter lastet ned', 'Kunne ikke laste ned to.'])
  // The ids are free again once a download has ended, failed or not, so the same three can be
  // asked for once more. One succeeds now, and the error counts the two that failed but quotes a
  // single reason.
  isFull = ['en', 'to']
  await workspace.getState().runFileVerb('download', ids(), surface)
  expect([notice()?.text, drive.getState().actionError])
    .toEqual(['Ett dokument lastet ned', '2 av 3 gikk ikke: Kunne ikke laste ned to.'])
  isFull = []
  await workspace.getState().runFileVerb('download', ids().slice(0, 1), surface)
  expect([notice()?.text, drive.getState().actionError]).toEqual(['Ett dokument lastet ned', null])
})

test('favourites of a mixed selection all become favourites', async () => {
  const { add, drive, ids, notice, workspace } = await openWorkspace()
  for (const title of ['en', 'to', 'tre']) await add(title)
  await drive.getState().refresh()
  const marks = () => drive.getState().files.map(file => file.favorite)
  const press = (fileIds: string[]) => workspace.getState().runFileVerb('favorite', fileIds, surface)
  await press([ids()[0]!])
  expect(marks()).toEqual([true, false, false])
  // One of the three is marked already, so the press marks the other two and the notice counts 2,
  // not 3.
  await press(ids())
  expect([marks(), notice()?.text]).toEqual([[true, true, true], '2 dokumenter lagt til i Favoritter'])
  office.workspace.faults.add({ path: '/favorite', status: 503, times: 1 })
  // All three are marked now, so the press removes. One of the three requests gets the 503 and its
  // mark comes back, which leaves one favourite and two reported as removed. The check counts
  // marks, so it doesn't matter which request failed.
  await press(ids())
  expect(marks().filter(Boolean)).toHaveLength(1)
  expect([notice()?.text, drive.getState().actionError])
    .toEqual(['2 favoritter fjernet', 'Filer er ikke tilgjengelig akkurat nå. Prøv igjen om litt.'])
})

test('a folder goes with what is in it, and what was in the trash before stays there', async () => {
  const { drive, notice, workspace } = await openWorkspace(JONAS, 'Felles')
  const folder = drive.getState().folders.find(one => one.name === 'Avtaler')!
  // This verb only opens the question, first with `counts` null. The polling waits for the
  // server's count; the folder itself goes with `trashFolder` below.
  void workspace.getState().runFolderVerb('trash', folder)
  await eventually(() => expect(workspace.getState().overlay).toMatchObject({ counts: { file_count: 1, folder_count: 0 } }))
  await workspace.getState().trashFolder(folder)
  expect(notice()?.text).toBe('Mappen «Avtaler» og 1 dokument lagt i papirkurven')
  expect(drive.getState().folders.map(({ name }) => name)).not.toContain('Avtaler')
  notice()!.undo!()
  await eventually(() => expect(drive.getState().folders.map(({ name }) => name)).toContain('Avtaler'))
  const locked = drive.getState().folders.find(one => one.encryption)!
  // A locked folder is answered with a notice and not entered, so the path stays empty.
  await workspace.getState().runFolderVerb('open', locked)
  expect([notice()?.text, drive.getState().path]).toEqual(['Låst mappe. Den åpnes i Zelto på nett med passnøkkelen din.', []])
})

test('whoever goes elsewhere leaves the selection and the menus behind', async () => {
  const { add, drive, driveSelection, driveViews, ids, workspace } = await openWorkspace()
  await add('en')
  await drive.getState().refresh()
  const open = async () => {
    await workspace.getState().runFileVerb('preview', ids(), surface)
    expect([driveSelection.getState().selected, workspace.getState().overlay?.kind]).toEqual([ids(), 'preview'])
  }
  const expectNothing = () =>
    expect([driveSelection.getState().selected, workspace.getState().overlay]).toEqual([[], null])
  await open()
  // The preview closes because its document is no longer selected, without any change of place.
  driveSelection.getState().clear()
  expectNothing()
  await open()
  // The error is set after the overlay has opened, since an overlay that opens where none was
  // dismisses the error by itself. Here the change of place has to clear it.
  drive.setState({ actionError: 'Du kan ikke slette dette.' })
  driveViews.getState().open('favorites')
  expectNothing()
  expect(drive.getState().actionError).toBeNull()
  driveViews.getState().close()
  await open()
  drive.getState().setTrashed(true)
  expectNothing()
  // What was typed in the search takes effect a little later, perhaps while the person chooses a filter.
  workspace.getState().show({ kind: 'filter', by: 'type' })
  // A new query is a change of place and would close another overlay, but the filter is spared.
  drive.getState().setQuery('en')
  expect(workspace.getState().overlay?.kind).toBe('filter')
  // The trash is still shown from the step above, so `trashed` turning false comes from this call.
  workspace.getState().searchEverywhere('en')
  expect([drive.getState().trashed, driveViews.getState().view]).toEqual([false, 'search'])

  const copyText = vi.fn(async () => {})
  // The id needn't be in the list: the link is built from it and the session's base URL.
  await workspace.getState().runFileVerb('link', ['abc'], { ...surface, copyText })
  expect(copyText.mock.calls[0]).toEqual([expect.stringMatching(/:\/\/filer\/abc\?environment=https:\/\//)])
})

const file = (permissions: DriveFile['permissions'], more: Partial<DriveFile> = {}): DriveFile =>
  ({ file_id: 'a', space_id: 's', filename: 'a.pdf', revision: 1, permissions, ...more })
const everything = ['read', 'write', 'share', 'delete', 'comment'] as const satisfies DriveFile['permissions']

test('a selection offers what all of it allows', () => {
  const one = [file([...everything], { version_no: 4, favorite: true, byte_size: 2048 })]
  const two = [...one, file([...everything], { file_id: 'b' })]
  // Two documents together get five verbs, where one alone gets eleven.
  expect(fileActionsFor(two, { trashed: false })).toEqual(['download', 'share', 'move', 'favorite', 'trash'])
  expect(fileActionsFor(one, { trashed: false })).toHaveLength(11)
  expect(fileActionsFor(one, { trashed: false, canCopy: false })).not.toContain('link')
  expect(multiSelectionActions(fileActionsFor(one, { trashed: false }))).toEqual(['download', 'share', 'move', 'favorite', 'trash'])
  // With a document in the selection that can only be read, not even restoring is left.
  expect([fileActionsFor(two, { trashed: true }), fileActionsFor([...two, file(['read'])], { trashed: true })])
    .toEqual([['restore'], []])
  // One of the two isn't a favourite, so the label offers adding, just as a press on a mixed
  // selection adds.
  expect([fileActionLabel('versions', one), fileActionLabel('favorite', one), fileActionLabel('favorite', two)]
    .map(({ label }) => label)).toEqual(['Vis versjoner (4)', 'Fjern favoritt', 'Favoritt'])
  // 2048 bytes give 2 kB. The second document has no size, so alone it is only counted.
  expect([selectionSummary(two), selectionSummary(two.slice(1))]).toEqual(['2 valgt · 2 kB', '1 valgt'])
})

test('folders follow the rights of their room', () => {
  const room: DriveSpace = { space_id: 's', name: 'Felles', kind: 'group', permissions: ['write', 'delete'] }
  expect(folderActionsFor(room, { trashed: false, locked: true })).toEqual(['rename', 'move', 'trash'])
  expect(folderActionsFor({ ...room, permissions: [] }, { trashed: false, locked: false })).toEqual(['open'])
  expect(folderActionsFor(room, { trashed: true, locked: false })).toEqual(['restore'])
  const folder = (name: string) => ({ folder_id: name, name, revision: 1 })
  // The path is A, then B, so the person stands in B and it isn't offered. A is its parent and C a
  // further folder. At the root without folders, there is nowhere to move to.
  expect(moveTargetsFor(room, [folder('A'), folder('B')], [folder('C')]).map(({ name, kind }) => [name, kind]))
    .toEqual([['Felles', 'root'], ['A', 'parent'], ['C', 'folder']])
  expect(moveTargetsFor(room, [], [])).toEqual([])
})

// Each row gives selection, anchor, step, whether the range is extended, the expected ids as one
// string, and the expected anchor. Extending moves the end away from the anchor: from b and c with
// anchor b, a step of 1 reaches d, and a step of -1 takes c off.
test.each([
  ['the first row down', [], null, 1, false, 'a', 'a'],
  ['the last row up', [], null, -1, false, 'd', 'd'],
  ['one row on', ['b'], 'b', 1, false, 'c', 'c'],
  ['not past the end', ['d'], 'd', 1, false, 'd', 'd'],
  ['one more below', ['b', 'c'], 'b', 1, true, 'bcd', 'b'],
  ['one less, from below', ['b', 'c'], 'b', -1, true, 'b', 'b'],
  ['on above the anchor', ['b'], 'b', -1, true, 'ab', 'b'],
] as const)('arrows choose %s', (_, selected, anchor, delta, extend, expected, from) => {
  expect(stepSelection({ selected, anchor }, delta, extend, ['a', 'b', 'c', 'd'])).toEqual({ selected: [...expected], anchor: from })
})
