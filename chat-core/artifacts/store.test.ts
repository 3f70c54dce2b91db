/*
 * Runs the artifacts store against a test workspace, through a signed-in chat whose requests are
 * recorded. `openLibrary` builds the set-up; the tests then change records on the server without
 * telling the store, have it list, open or renew pages, and compare its state with what the server
 * holds by then. Much of it is about order: late answers, overlapping news, a change of account.
 * The last tests turn to the library calls bound to one account and to share links.
 */
import { expect, test } from 'vitest'
import { ENVIRONMENTS } from '../../common/settings.ts'
import { getDriveFile, listAllSpaces, postFolder, trashFile, updateDriveFile, uploadVersion } from '../api/drive.ts'
import { createWire, INGRID, JONAS, memoryDatabase, sessionOf } from '../chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createChatCache } from '../storage/chatCache.ts'
import { createArtifactsStore } from './artifactsStore.ts'
import { artifactItemTitle } from './items.ts'
import { libraryForActiveAccount } from './accountLibrary.ts'
import { artifactShareUrl, parseArtifactLink } from './links.ts'
import { createArtifactNews } from './showing.ts'
import { needsArtifactsFolder, type ArtifactsStore } from './state.ts'

const office = withWorkspace()

/**
 * Each call gets a database of its own unless one is passed. A second store over the returned
 * `database` finds what the first one kept.
 */
async function openLibrary(email = INGRID, database = memoryDatabase()) {
  const wire = createWire(office.workspace, email)
  const chat = await office.signIn(email, { fetch: wire.fetch })
  const artifacts = createArtifactsStore(chat, { cache: createChatCache(database) })
  const { client } = chat.getState()
  /** As somebody else who saves a new version. */
  const save = async (fileId: string, text: string) => {
    // An upload names the revision it builds on, so the current one is read first. The store hears
    // nothing of the new version.
    const { revision } = await getDriveFile(client, fileId)
    const blob = new Blob([text], { type: 'text/html' })
    return uploadVersion(client, fileId, { blob, name: 'side.html', type: 'text/html' }, { revision })
  }
  return { artifacts, chat, client, database, save, wire }
}

const titles = (artifacts: ArtifactsStore) => artifacts.getState().items.map(artifactItemTitle)

test('all rooms of all companies are listed, and the last list shows while the server is away', async () => {
  const { artifacts, chat, database } = await openLibrary()
  await artifacts.getState().refresh()
  expect(titles(artifacts)).toEqual([
    'Nytt bakeri i Molde', 'Kassen i nettbutikken', 'Salget denne uken', 'Priser', 'Slik jobber vi hjemmefra',
    'Fra bestilling til levering', 'Nettbutikk', 'Veiviser for sjåfører', 'Frakt per ordre', 'Sommerkampanjen 2025',
  ])
  expect(artifacts.getState().items.at(-1)).toMatchObject({ path: ['Butikker', 'Arkiv'], space: { name: 'Felles' } })
  artifacts.getState().togglePin('artifact-plan')
  const before = artifacts.getState().items
  await artifacts.getState().refresh()
  // `toBe` asks for the same array, not an equal one: a refresh that finds nothing new leaves
  // `items` alone, so whoever compares by identity sees no change.
  expect(artifacts.getState().items).toBe(before)

  // Fails the first refresh of `later`, which then has just the kept list and pins to show. The
  // second refresh gets through and clears `cached` and the error.
  office.workspace.faults.add({ path: '/api/drive/spaces', status: 503, times: 1 })
  const later = createArtifactsStore(chat, { cache: createChatCache(database) })
  await later.getState().refresh()
  expect(later.getState()).toMatchObject({
    cached: true, loading: false, error: 'Filer er ikke tilgjengelig akkurat nå. Prøv igjen om litt.',
    preferences: { pinned: ['artifact-plan'] },
  })
  expect(titles(later)).toHaveLength(10)
  await later.getState().refresh()
  expect(later.getState()).toMatchObject({ cached: false, error: null })

  await chat.getState().adoptSession(sessionOf(JONAS))
  expect(later.getState()).toMatchObject({ items: [], loaded: false, preferences: { pinned: [] } })
})

test('a page opens in its newest version, and its record is the one to change it with', async () => {
  const { artifacts, client, save } = await openLibrary()
  await artifacts.getState().refresh()
  // Renamed in Files: the same text, another revision.
  const { revision } = await getDriveFile(client, 'artifact-plan')
  await updateDriveFile(client, 'artifact-plan', { revision, title: 'Nytt navn' })
  await artifacts.getState().open('artifact-plan')
  expect(artifacts.getState()).toMatchObject({ htmlNotice: null, loadingHtml: false, active: { file: { title: 'Nytt navn' } } })
  // A change has to carry the current revision, so the open page must hold the server's and not
  // the one the list was read with.
  expect(artifacts.getState().active!.file.revision).toBe((await getDriveFile(client, 'artifact-plan')).revision)

  await save('artifact-plan', '<p>ny')
  await artifacts.getState().open('artifact-plan')
  expect(artifacts.getState()).toMatchObject({
    html: '<p>ny', htmlNotice: 'Siden er oppdatert siden listen ble lest — viser versjon 2.',
    preferences: { recent: ['artifact-plan'] },
  })
})

test('a page that is being read stays, with a word about the newer version, which whatever needs it still fetches', async () => {
  const { artifacts, save } = await openLibrary()
  await artifacts.getState().refresh()
  await artifacts.getState().open('artifact-plan')
  const { html } = artifacts.getState()
  await save('artifact-plan', '<p>ny')
  // False says that somebody is reading, so the newer text is announced but not put in. `renew`
  // fetches it all the same, and the notice goes.
  await artifacts.getState().lookAgain(() => false)
  expect(artifacts.getState()).toMatchObject({ html, htmlNotice: expect.stringContaining('Siden er endret') })
  expect(await artifacts.getState().renew()).toMatchObject({ html: '<p>ny' })
  expect(artifacts.getState()).toMatchObject({ html: '<p>ny', htmlNotice: null })
})

test('a shared page that is read anew keeps its header meanwhile, and another one brings its own', async () => {
  const { artifacts, wire } = await openLibrary()
  await artifacts.getState().openShared('artifact-plan')
  const { active } = artifacts.getState()
  // The answer is held back until `arrive` is called, which leaves time to see the state in
  // between: the text is gone, the header stays.
  const arrive = await wire.hold('/files/artifact-plan', () => artifacts.getState().openShared('artifact-plan'))
  expect(artifacts.getState()).toMatchObject({ active, html: null, loadingHtml: true })
  await arrive()
  // Not awaited, as the state right after the call is what counts: the old header mustn't stand
  // over another page.
  void artifacts.getState().openShared('artifact-design')
  expect(artifacts.getState()).toMatchObject({ activeId: 'artifact-design', active: null })
})

test('a late answer puts no old text under the new record', async () => {
  const { artifacts, save } = await openLibrary()
  await artifacts.getState().refresh()
  office.workspace.faults.add({ path: '/api/drive/files/artifact-plan/content', delay: 150, times: 1 })
  const slow = artifacts.getState().open('artifact-plan')
  // 60 ms lies within the delay of 150 ms, so the first open still waits for its text when version
  // 2 is saved. The fault holds for one request, so the second open can overtake it, and the late
  // answer must then change nothing.
  await new Promise(done => setTimeout(done, 60))
  await save('artifact-plan', '<p>ny')
  await artifacts.getState().openShared('artifact-plan')
  await slow
  expect(artifacts.getState()).toMatchObject({ html: '<p>ny', active: { file: { version_no: 2 } } })
})

test('what can not be shown says so, and a page that was closed stays closed', async () => {
  const { artifacts, client, save } = await openLibrary()
  await artifacts.getState().openShared('leieavtale')
  const unavailable = { activeId: 'leieavtale', active: null, htmlError: 'Artifacten er ikke tilgjengelig for deg.' }
  expect(artifacts.getState()).toMatchObject(unavailable)

  // 8 × 1024 × 1024 characters of one byte each are still shown; one more is refused.
  const largest = 'x'.repeat(8_388_608)
  await save('artifact-table', largest)
  await artifacts.getState().openShared('artifact-table')
  expect(artifacts.getState().html).toHaveLength(8_388_608)
  // No refresh has run in this test, so the list is empty and the page counts as shared directly.
  expect(artifacts.getState().active).toMatchObject({ sharedDirectly: true, path: ['Delt med deg'] })
  await save('artifact-table', `${largest}x`)
  await artifacts.getState().openShared('artifact-table')
  expect(artifacts.getState()).toMatchObject({ html: null, htmlError: 'Denne artifacten er for stor til å vises i appen.' })

  const opening = artifacts.getState().openShared('artifact-plan')
  artifacts.getState().close()
  await opening
  expect(artifacts.getState()).toMatchObject({ activeId: null, html: null })
  await trashFile(client, 'artifact-plan', 1)
  await artifacts.getState().openShared('artifact-plan')
  expect(artifacts.getState().htmlError).toBe('Artifacten er ikke tilgjengelig for deg.')
})

test('saves that come faster than a refresh share it, and an agent shows a page that no list has', async () => {
  const { artifacts, chat, wire } = await openLibrary()
  const news = createArtifactNews(chat, { artifacts })
  // The first call starts a refresh. The others find it running and share one more after it, so
  // nine saves cost two readings of the rooms.
  await Promise.all(Array.from({ length: 9 }, () => news.saved()))
  expect(wire.calls.filter(call => call === 'GET /api/drive/spaces')).toHaveLength(2)
  expect(artifacts.getState().loading).toBe(false)

  const { createShellStore } = await import('../shell/shell.ts')
  const shell = createShellStore(chat)
  // With an empty list and a refresh that fails, `open` can't find the page among the items and
  // has to go through `openShared`. The failure is kept in the state; if it were thrown, `open`
  // would end there.
  artifacts.setState({ items: [] })
  office.workspace.faults.add({ path: '/api/drive/spaces', status: 500, times: 1 })
  await news.open(shell, 'artifact-plan')
  expect(shell.getState().tab).toBe('artifacts')
  expect(artifacts.getState().html).toContain('Nytt bakeri i Molde')
})

test('news of a page cost one small question, whoever saves it and wherever it goes', async () => {
  const { artifacts, chat, client, save, wire } = await openLibrary()
  const news = createArtifactNews(chat, { artifacts })
  await artifacts.getState().ensureFolder()
  await news.saved('artifact-plan')
  // Takes the calls out of the record as it reads them, so each use covers what came since the one
  // before. The uses without an expectation throw away the requests of the set-up.
  const asked = () => wire.calls.splice(0).filter(call => call.includes('/api/drive/'))
  asked()

  const { file } = await libraryForActiveAccount(chat).save({ document: { title: 'Ny', format: 'html', content: '<p>ny' }, idempotency_key: 'ny-side-1' })
  await save('artifact-table', '<p>ny')
  asked()
  // News that come while a refresh runs gather in a set, where the new page stands once although
  // it is named twice. Each page costs one request, and no library is read.
  await Promise.all([news.saved('artifact-table'), news.saved(file!.file_id), news.saved(file!.file_id)])
  expect(asked()).toEqual(['GET /api/drive/files/artifact-table', `GET /api/drive/files/${file!.file_id}`])
  const shown = artifacts.getState().items
  expect(new Set(titles(artifacts).slice(0, 2))).toEqual(new Set(['Ny', 'Priser']))
  await artifacts.getState().refresh()
  // Placing single pages has to give the same list as reading everything.
  expect(artifacts.getState().items).toEqual(shown)

  // It goes to a folder that the list doesn't know, and then away.
  const { space, folder } = shown.find(item => item.file.file_id === 'artifact-table')!
  const { revision } = await getDriveFile(client, 'artifact-table')
  // Made on the server alone, so the list can't place the page by what it knows. The news must
  // still bring a path that ends in 'Skisser'.
  const made = await postFolder(client, space.space_id, { name: 'Skisser', parentId: folder.folder_id })
  await updateDriveFile(client, 'artifact-table', { revision: revision!, folder_id: made.folder_id })
  await news.saved('artifact-table')
  expect(artifacts.getState().items.find(item => item.file.file_id === 'artifact-table')!.path.at(-1)).toBe('Skisser')
  // The move has raised the revision by one.
  await trashFile(client, 'artifact-table', revision! + 1)
  await news.saved('artifact-table')
  expect(titles(artifacts)).not.toContain('Priser')
})

test("the person's own library is made when it is missing", async () => {
  const { artifacts } = await openLibrary()
  await artifacts.getState().refresh()
  expect(needsArtifactsFolder(artifacts.getState())).toBe(true)
  const source = await artifacts.getState().ensureFolder()
  expect(source).toMatchObject({ space: { kind: 'personal' }, folder: { name: 'Artifacts' } })
  expect(needsArtifactsFolder(artifacts.getState())).toBe(false)
  // The second call hands back the very same object and makes no other folder.
  expect(await artifacts.getState().ensureFolder()).toBe(source)
})

test('whoever has no room yet gets one for their library, and only one', async () => {
  office.workspace.core.db.run(`DELETE FROM drive_spaces WHERE owner = ?`, JONAS)
  const { artifacts, client } = await openLibrary(JONAS)
  await artifacts.getState().refresh()
  // Stored, but the answer gets lost.
  office.workspace.faults.add({ path: '/api/drive/spaces', method: 'POST', cut: true, times: 1 })
  expect([await artifacts.getState().ensureFolder(), artifacts.getState().error]).toEqual([null, expect.stringContaining('Prøv igjen')])
  // The room from the lost answer is on the server by now. The second try has to use it and not
  // make another, which the count of one confirms.
  expect(await artifacts.getState().ensureFolder()).toMatchObject({ space: { kind: 'personal' }, folder: { name: 'Artifacts' } })
  expect((await listAllSpaces(client)).filter(({ kind }) => kind === 'personal')).toHaveLength(1)
})

test('the library of the open account ends with it', async () => {
  const { chat } = await openLibrary()
  const library = libraryForActiveAccount(chat)
  expect(await library.board({ file_id: 'artifact-plan' })).toMatchObject({ total: 7, done: 2, held: 1, stale: 1 })
  await eventually(() => expect(chat.getState().status).toBe('ready'))
  // `library` stays bound to the account it was made for: after the switch its calls are refused,
  // not answered for Jonas.
  await chat.getState().adoptSession(sessionOf(JONAS))
  await expect(library.list()).rejects.toThrow('Kontoen er endret. Åpne biblioteket på nytt.')
})

test('links lead to pages of the same environment alone', () => {
  const { stage, prod } = ENVIRONMENTS
  const url = artifactShareUrl('a_1', stage, 'solbakken')
  expect(parseArtifactLink(url, stage)).toBe('a_1')
  expect(new URL(url).searchParams.get('client')).toBe('solbakken')
  expect(artifactShareUrl('a', prod, 'direct')).toBe(`${prod}/s/zelto-artifacts?file=a`)
  const scheme = (rest: string) => parseArtifactLink(`vaduzuzev://artifacts/${rest}`, stage)
  expect(scheme(`a-1?environment=${stage}`)).toBe('a-1')
  // In order: another environment, a fragment at the end, a scheme link that names no environment,
  // a slash after the path, an id of 129 characters. Each alone is enough for null.
  expect([
    parseArtifactLink(url, prod), parseArtifactLink(`${url}#x`, stage), scheme('a'),
    parseArtifactLink(`${stage}/s/zelto-artifacts/?file=a`, stage),
    parseArtifactLink(`${stage}/s/zelto-artifacts?file=${'a'.repeat(129)}`, stage),
  ]).toEqual([null, null, null, null, null])
})
