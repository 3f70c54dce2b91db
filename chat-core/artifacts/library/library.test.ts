import { beforeEach, expect, test } from 'vitest'
import { createTransport } from '../../../workspace-server/testing/transport.ts'
import type { DriveFile } from '../../api/driveRecords.ts'
import { INGRID } from '../../chat/testing/client.ts'
import { withWorkspace } from '../../chat/testing/office.ts'
import { renderArtifactPage } from '../page/page.ts'
import { createArtifactLibrary, type ArtifactLibrary } from './library.ts'
import { artifactFileName, checkFolderName, rankSearchHits, searchTerms } from './rules.ts'
import { buildLibraryTree, walkLibrary, type RootedSource } from './walk.ts'

const office = withWorkspace()
let library: ArtifactLibrary
let calls: string[]
let warnings: string[]
beforeEach(() => {
  calls = []
  warnings = []
  const transport = createTransport(office.workspace, INGRID)
  library = createArtifactLibrary({
    company: 'solbakken',
    warn: text => warnings.push(text),
    request(path, init) {
      calls.push(`${init.method} ${path}`)
      return transport(path, init)
    },
  })
})

const roomOf = async (name: string) => (await library.sources()).find(({ space }) => space.name === name)!.space.space_id

test('pages are listed newest first, and a room that refuses is left out', async () => {
  const { items, sources } = await library.list()
  expect(items.map(({ file }) => file.title).slice(0, 3))
    .toEqual(['Nytt bakeri i Molde', 'Kassen i nettbutikken', 'Salget denne uken'])
  expect(sources.filter(({ folder }) => folder).map(({ space }) => space.name).sort()).toEqual(['Butikk', 'Felles'])

  const shop = await roomOf('Butikk')
  office.workspace.faults.add({ path: `/spaces/${shop}/files`, status: 403, times: 1 })
  expect((await library.list()).items.map(({ file }) => file.title)).not.toContain('Priser')
  expect(warnings).toEqual([`zelto-artifacts: hopper over rommet «Butikk» (${shop}) — Zelto Drive svarte 403.`])
})

test('agents read a page whole or in parts, and ask for its room alone', async () => {
  calls = []
  const { manifest } = (await library.readView({ file_id: 'artifact-design', view: 'manifest' })) as { manifest: { tabs: unknown[] } }
  expect(manifest.tabs).toHaveLength(2)
  expect(calls).toHaveLength(5)
  const sections = await library.readView({ file_id: 'artifact-document', view: 'sections', section_ids: ['utstyr'] })
  expect(sections).toMatchObject({ file: { title: 'Slik jobber vi hjemmefra' }, sections: [{ id: 'utstyr' }] })
  await expect(library.diff({ file_id: 'artifact-plan' })).rejects.toThrow('Siden har bare én versjon å sammenligne.')
  await expect(library.read('leieavtale')).rejects.toThrow('Filen er ikke en aktiv artifact.')
  await expect(library.read('a/b')).rejects.toThrow('Ugyldig Drive-ID.')
})

test('a search knows names, texts and task keys', async () => {
  const { items } = await library.search({ q: 'steinovn, bakeri', summaries: 1 })
  expect(items[0]).toMatchObject({ matched: ['bakeri'], path: ['Butikker'], document: { task_key: 'BAK-14' } })
  expect((await library.search({ q: 'steinovn' })).items[0]).toMatchObject({ inside: true, matched: [] })
  expect((await library.findByTaskKey('bak-14'))?.file.file_id).toBe('artifact-plan')
  expect((await library.findByTitleKey('nytt'))?.file.file_id).toBe('artifact-plan')
  expect(await library.findByTitleKey('nyt')).toBeNull()
})

test('the top of a library has products and modules, and everything else lies below them', async () => {
  const space_id = await roomOf('Felles')
  await expect(library.createFolder({ space_id, name: 'Kaker' })).rejects.toThrow(
    '«Kaker» er ikke et produkt eller en modul, og kan ikke ligge rett under Artifacts. '
    + 'Velg en av: Butikker, Bakeriet, Salg, Innkjøp, Personal, Utviklingsoppgaver — og lag «Kaker» som en undermappe der.',
  )
  const bakery = await library.createFolder({ space_id, module_key: 'production' })
  const parent_folder_id = bakery.folder.folder_id
  const cakes = await library.createFolder({ space_id, parent_folder_id, name: ' Kaker ' })
  expect(cakes.path).toEqual(['Bakeriet', 'Kaker'])
  expect((await library.createFolder({ space_id, parent_folder_id, name: 'KAKER' })).folder).toEqual(cakes.folder)

  const { folder_id } = cakes.folder
  await expect(library.move({ file_id: 'artifact-plan', folder_id, revision: 0 }))
    .rejects.toThrow('Les siste versjon før du flytter siden.')
  await library.move({ file_id: 'artifact-plan', folder_id, revision: 1 })
  expect(await library.read('artifact-plan')).toMatchObject({ path: ['Bakeriet', 'Kaker'] })
  await library.renameFolder({ folder_id, space_id, revision: cakes.folder.revision, name: 'Bakst' })
  expect(await library.read('artifact-plan')).toMatchObject({ path: ['Bakeriet', 'Bakst'] })

  // Without a room it goes into the person's own, whose library is made on the way.
  expect(await library.createFolder({ name: 'utviklingsoppgaver' })).toMatchObject({ space: { kind: 'personal' } })
})

test('two versions are compared in the order of their days', async () => {
  const { file, document } = await library.read('artifact-plan')
  const body = new FormData()
  const page = renderArtifactPage({ ...document, summary: 'Kortere' })
  body.set('file', new File([page], 'plan.html', { type: 'text/html' }))
  body.set('revision', String(file.revision))
  await createTransport(office.workspace, INGRID)('/api/drive/files/artifact-plan/versions', { method: 'POST', body })
  const diff = await library.diff({ file_id: 'artifact-plan' })
  expect(diff).toMatchObject({ ordered_by: 'created_at', from: file.current_version_id, fields: { summary: { to: 'Kortere' } } })
})

const source = { space: { space_id: 's' }, folder: { folder_id: 'root' } } as RootedSource
const folder = (folder_id: string, parent_folder_id: string, space_id = 's') =>
  ({ folder_id, parent_folder_id, space_id, name: folder_id, revision: 1 })
const chain = (length: number) =>
  Array.from({ length }, (_, index) => folder(`f${index + 1}`, index ? `f${index}` : 'root'))
const row = (length: number) => Array.from({ length }, (_, index) => folder(`f${index}`, 'root'))
const tooMany = 'Artifact-biblioteket har for mange mappenivåer eller mapper.'

test.each([
  [chain(20), null],
  [chain(21), tooMany],
  [row(1000), null],
  [row(1001), tooMany],
  [[folder('a', 'gone')], 'Drive returnerte en mappe utenfor biblioteket.'],
  [[folder('a', 'root', 'other')], 'Drive returnerte en mappe utenfor biblioteket.'],
  [[folder('a', 'root'), folder('a', 'root')], 'Drive returnerte en sirkulær mappestruktur.'],
])('a tree of such folders is read or refused, whole or folder by folder', async (folders, refusal) => {
  const read = () => buildLibraryTree(source, { folders, files: [] }).folders.length
  if (refusal) expect(read).toThrow(refusal)
  else expect(read()).toBe(folders.length + 1)

  const list = async (_space: string, id: string) =>
    ({ folders: folders.filter(one => one.parent_folder_id === id), files: [] })
  const absent = () => Promise.reject(Object.assign(new Error(), { status: 405 }))
  // From folder to folder, nobody comes to one whose parent is gone.
  if (folders[0]!.parent_folder_id === 'gone') return
  const walked = await walkLibrary(source, list, absent).then(({ folders: found }) => found.length, error => error.message)
  expect(walked).toBe(refusal ?? folders.length + 1)
})

test('names and searches are cut to what can be used', () => {
  expect(artifactFileName({ title: 'Pris: 5/6?', task_key: 'A-1' })).toBe('Pris 56 A-1.html')
  expect(artifactFileName({ title: 'A-1 ???' , task_key: 'A-1' })).toBe('A-1.html')
  expect(artifactFileName({ title: '???' })).toBe('artifact.html')
  expect(searchTerms('Ovn, ovn;mel/x SMØR egg gjær')).toEqual(['ovn', 'mel', 'smør', 'egg'])
  // A name from a Mac may have its letters in two pieces.
  const [term] = searchTerms('Årsplan'.normalize('NFD'))
  expect(term).toBe('årsplan')
  const file = { file_id: 'a', title: 'Årsplan'.normalize('NFD'), filename: 'a.html' } as DriveFile
  expect(rankSearchHits([file], [term!])[0]!.matched).toEqual([term])
  expect(() => searchTerms('a')).toThrow('Søket trenger minst ett ord på to tegn.')
  for (const name of ['', '..', 'a/b', 'a\\b', 'a\nb', 'x'.repeat(121), 7]) expect(() => checkFolderName(name)).toThrow('Mappenavn')
})
