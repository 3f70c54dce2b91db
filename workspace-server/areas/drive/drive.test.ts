/*
 * Runs the drive's routes from the outside, as named people of a workspace that is made anew for
 * each test. The tests build on one another's rules but share no data: each finds its room by
 * name, makes what it needs through the API and looks at the answers. They cover order and paging,
 * idempotent uploads and versions, the headers of downloads, rights and grants, and the trash.
 * Most changes send a revision, so the row passed along has to be the latest one.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createCaller } from '../../testing/caller.ts'
import { createDriveCaller, form, roomOf, type Call } from '../../testing/drive.ts'
import { createWorkspace, type Workspace } from '../../workspace.ts'

let workspace: Workspace
beforeEach(() => {
  workspace = createWorkspace()
})
afterEach(() => workspace.close())

const as = (name: string) => createDriveCaller(workspace, name)

const titles = (answer: any): string[] => answer.files.map((file: any) => file.title)

test('a folder lists folders first and files in Norwegian order, each once over all pages', async () => {
  const ingrid = as('Ingrid')
  const room = await roomOf(ingrid, 'Mine filer')
  // Numbers count by value, so 2 comes before 10; case makes no difference, so "Faktura 2"
  // precedes "faktura 10"; and Æ, Ø and Å follow Z in that order.
  const ordered = ['2 boller', '10 boller', 'Abbor', 'Faktura 2', 'faktura 10', 'Zebra', 'Ærfugl', 'Øl', 'Ål']
  // Uploaded backwards, so that a list in order of arrival can't pass for a sorted one. The
  // folders below are made in the wrong order for the same reason.
  for (const title of ordered.toReversed()) await ingrid('POST', `/spaces/${room}/files`, form(`${title}.txt`, 'x', { title }))
  await ingrid('POST', `/spaces/${room}/folders`, { name: 'Åre' })
  await ingrid('POST', `/spaces/${room}/folders`, { name: 'Brett' })

  const names: string[] = []
  const cursors = new Set<string>()
  for (let cursor = ''; ; ) {
    const page = await ingrid('GET', `/spaces/${room}/files?limit=3&sort=name&dir=asc&cursor=${cursor}`)
    names.push(...page.folders.map((folder: any) => folder.name), ...titles(page))
    if (!page.next_cursor) break
    cursor = page.next_cursor
    // A cursor that came twice would send this loop round for ever; here it fails instead.
    expect(cursors.has(cursor)).toBe(false)
    cursors.add(cursor)
  }
  // Compares the whole list, so an entry that is repeated on a later page or lost between two
  // pages fails as well as a wrong order.
  expect(names).toEqual(['Brett', 'Åre', ...ordered])
  const [cursor] = cursors
  // A cursor marks a place in one order only. This one was made while sorting by name, so sorting
  // by size must refuse it.
  expect((await ingrid('GET', `/spaces/${room}/files?sort=byte_size&cursor=${cursor}`)).status).toBe(400)
  expect(titles(await ingrid('GET', `/spaces/${room}/files?type=text&q=FAKT`))).toEqual(['Faktura 2', 'faktura 10'])
})

test('one key makes one file, and a version made from an old state is refused', async () => {
  const ingrid = as('Ingrid')
  const room = await roomOf(ingrid, 'Mine filer')
  const upload = () => ingrid('POST', `/spaces/${room}/files`, form('notat "endelig".txt', 'første'), { 'Idempotency-Key': 'k1' })
  // Both are sent before either has answered, so the second can't rely on the first being
  // finished. The quotes in the name also have to survive the form.
  const [{ file }, again] = await Promise.all([upload(), upload()])
  expect(again.file).toEqual(file)
  expect(titles(await ingrid('GET', `/spaces/${room}/files`))).toEqual(['notat "endelig".txt'])

  const add = (revision: number) =>
    ingrid('POST', `/files/${file.file_id}/versions`, form('nytt.txt', 'andre', { revision: String(revision) }))
  const next = (await add(file.revision)).file
  // The new version brings its own filename, while the title stays as it was and the revision
  // rises by exactly one.
  expect(next).toMatchObject({ title: 'notat "endelig".txt', filename: 'nytt.txt', version_no: 2, revision: file.revision + 1 })
  // Sends the first revision again, which the version just added has made old.
  expect(await add(file.revision)).toMatchObject({ status: 409 })

  // `next` is sent whole because it carries the current revision; `file` is still the first
  // answer, so its version is number 1.
  const back = await ingrid('POST', `/files/${file.file_id}/versions/${file.current_version_id}/promote`, next)
  expect(back.file).toMatchObject({ filename: 'notat "endelig".txt', version_no: 1 })
  // The current version is 1 by now, yet the new one gets 3, since 2 is taken.
  expect((await add(back.file.revision)).file.version_no).toBe(3)
  const { versions } = await ingrid('GET', `/files/${file.file_id}/versions`)
  // Promoting made no version of its own: there are just the three, newest first.
  expect(versions.map((version: any) => version.version_no)).toEqual([3, 2, 1])
})

test('an uploaded page comes as it was sent, and can run no script beside the cookies', async () => {
  // The plain `fetch` is needed for the headers and the untouched text.
  const { fetch } = createCaller(workspace, 'Ingrid')
  const ingrid = as('Ingrid')
  const body = new FormData()
  body.set('file', new File(['<script>alert(1)</script>'], 'side æ.html', { type: 'text/html' }))
  const { file } = await ingrid('POST', `/spaces/${await roomOf(ingrid, 'Mine filer')}/files`, body)
  const answer = await fetch(`/api/drive/files/${file.file_id}/content?download=1`)
  expect(await answer.text()).toBe('<script>alert(1)</script>')
  // 25 is the length of the page in bytes: 8 for the opening tag, 8 for the call and 9 for the
  // closing tag. `sandbox` without exceptions lets the browser run no scripts in the page and
  // gives it an origin of its own.
  expect(Object.fromEntries(answer.headers)).toMatchObject({
    'content-type': 'text/html',
    'content-length': '25',
    'content-security-policy': 'sandbox',
    'content-disposition': expect.stringContaining('attachment'),
    'x-content-type-options': 'nosniff',
  })
})

test('each may do what the room gives them, and learns nothing of the others', async () => {
  const [ingrid, marte, hanne, silje] = ['Ingrid', 'Marte', 'Hanne', 'Silje'].map(as) as [Call, Call, Call, Call]
  const room = await roomOf(ingrid, 'Banklån')
  const { files } = await hanne('GET', `/spaces/${room}/files`)
  const [file] = files
  expect(file.permissions).toEqual(expect.arrayContaining(['read', 'write', 'delete']))
  const rename = { revision: file.revision, title: 'Annet' }
  // Marte may read but not write, so she gets a 403 with a text to show. Silje has no access at
  // all, and for her the file is a 404, as if it didn't exist.
  expect(await marte('PATCH', `/files/${file.file_id}`, rename)).toMatchObject({ status: 403, detail: expect.any(String) })
  expect((await marte('GET', `/spaces/${room}/grants`)).status).toBe(403)
  expect((await silje('GET', `/files/${file.file_id}`)).status).toBe(404)
  expect((await silje('GET', `/spaces/${room}/changes`)).status).toBe(403)
  // A search must not give the file away either: it answers with an empty list.
  expect((await silje('GET', `/search?q=budsjett.pdf`)).files).toEqual([])

  const body = { principal_type: 'user', email: createCaller(workspace, 'Silje').email, role: 'reader' }
  // The grant is on this one file, not on the room, and that is enough for the search to find it.
  const { grant } = await ingrid('POST', `/files/${file.file_id}/grants`, body)
  expect((await silje('GET', `/search?q=budsjett.pdf`)).files).toMatchObject([{ shared_by: 'Ingrid Aune' }])
  const changed = await ingrid('POST', `/files/${file.file_id}/grants`, { ...grant, role: 'manager' })
  // A second grant to the same person changes the first: the id stays the same and only the role
  // differs.
  expect(changed.grant).toEqual({ ...grant, role: 'manager' })
  await ingrid('DELETE', `/files/${file.file_id}/grants/${grant.grant_id}`)
  expect((await silje('GET', `/files/${file.file_id}`)).status).toBe(404)

  const locked = (await ingrid('GET', `/spaces/${await roomOf(ingrid, 'Felles')}/files`)).folders.find(
    (folder: any) => folder.encryption,
  )
  // Ingrid sees the locked folder in the list, but what lies in it is refused even to her.
  expect((await ingrid('GET', `/spaces/${locked.space_id}/files?folder_id=${locked.folder_id}`)).status).toBe(403)
})

test('a folder takes into the trash what was in it, and brings back just that', async () => {
  const ingrid = as('Ingrid')
  const room = await roomOf(ingrid, 'Mine filer')
  const folder = async (name: string, parent?: string) =>
    (await ingrid('POST', `/spaces/${room}/folders`, { name, parent_folder_id: parent })).folder
  const outer = await folder('Ytre')
  const inner = await folder('Indre', outer.folder_id)
  // Names clash without regard to case, so "ytre" can't stand beside "Ytre".
  expect((await ingrid('POST', `/spaces/${room}/folders`, { name: 'ytre' })).status).toBe(409)
  const add = async (name: string) =>
    (await ingrid('POST', `/spaces/${room}/files`, form(name, 'x', { folder_id: inner.folder_id }))).file
  const [before] = [await add('før.txt'), await add('med.txt')]
  // Goes into the trash by itself, before the folder does, and must therefore stay there when the
  // folder comes back.
  await ingrid('POST', `/files/${before.file_id}/trash`, before)

  const { cursor } = await ingrid('GET', `/spaces/${room}/changes`)
  const trashed = await ingrid('POST', `/folders/${outer.folder_id}/trash`, outer)
  // Only "med.txt" counts, as "før.txt" was away already.
  expect(trashed.file_count).toBe(1)
  expect((await ingrid('GET', `/spaces/${room}/changes`)).cursor).not.toBe(cursor)
  const trash = await ingrid('GET', `/spaces/${room}/files?trashed=1`)
  // The top of the trash shows what was thrown away directly. "med.txt" went along with its folder
  // and is found by opening that folder.
  expect([trash.folders.map((row: any) => row.name), titles(trash)]).toEqual([['Ytre'], ['før.txt']])
  expect(titles(await ingrid('GET', `/spaces/${room}/files?trashed=1&folder_id=${inner.folder_id}`))).toEqual(['med.txt'])

  // A folder inside comes back by itself, to the root: its parent is still away.
  const { folder: gone } = await ingrid('GET', `/folders/${inner.folder_id}`)
  const restored = await ingrid('POST', `/folders/${inner.folder_id}/restore`, gone)
  expect(restored).toMatchObject({ file_count: 1, folder: { parent_folder_id: null, status: 'active' } })
  await ingrid('POST', `/folders/${outer.folder_id}/restore`, trashed.folder)
  expect(titles(await ingrid('GET', `/spaces/${room}/files?trashed=1`))).toEqual(['før.txt'])

  // Restoring raised the revision by one since `trashed.folder` was read. With the old number the
  // answer would be a 409, and the refusal to put a folder into itself would go untested.
  const into = await ingrid('PATCH', `/folders/${outer.folder_id}`, {
    revision: trashed.folder.revision + 1,
    parent_folder_id: outer.folder_id,
  })
  expect(into.status).toBe(400)
})
