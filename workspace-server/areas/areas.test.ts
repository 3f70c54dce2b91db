/*
 * Checks features that cross several parts of the workspace: attachments, moved conversations,
 * slow commands, invitations, search and a restart. Most steps go through HTTP as a named caller,
 * while the clock and the command queue are driven directly in the core. Each test gets a new
 * workspace, and the restart test makes two more on a shared directory, one after the other.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createCaller, type Caller } from '../testing/caller.ts'
import { createWorkspace, type Workspace } from '../workspace.ts'

let workspace: Workspace
let ingrid: Caller
beforeEach(() => {
  workspace = createWorkspace()
  ingrid = createCaller(workspace, 'Ingrid')
})
afterEach(() => workspace.close())

/**
 * Looks among the conversations the caller can list, by the title shown to her, and throws when
 * there is none.
 */
const idOf = async (title: string, company = 'solbakken') =>
  (await ingrid.get(`/conversations?company=${company}`)).conversations.find((row: any) => row.display_title === title)
    .conversation_id

test('a file is sent once, and read at an address that soon stops working', async () => {
  const id = await idOf('Fredagskake')
  // Sends the same client_token each time, so the second call stands for a client that tries
  // again.
  const send = async () => {
    const body = new FormData()
    body.set('file', new File(['oppskrift'], 'kake.txt', { type: 'text/plain' }))
    const query = 'company=solbakken&body=Her&client_token=f1'
    const answer = await ingrid.fetch(`/api/team-chat/conversations/${id}/attachments?${query}`, {
      method: 'POST',
      body,
    })
    return (await answer.json()).message
  }
  const message = await send()
  expect(message).toMatchObject({ body: 'Her', attachments: [{ index: 0, name: 'kake.txt', size_bytes: 9 }] })
  // The same message number shows that the repeat added no second message.
  expect((await send()).message_seq).toBe(message.message_seq)

  const path = `/api/team-chat/conversations/${id}/messages/${message.message_seq}/attachments/0?company=solbakken`
  const address = (await ingrid.fetch(path)).headers.get('location')!
  // Fetched without a caller, so the address alone has to give access.
  const read = (range?: string) => workspace.fetch(new Request(address, { headers: range ? { range } : {} }))
  expect(await (await read()).text()).toBe('oppskrift')
  // Counting from 0, byte 4 of "oppskrift" is the k, and the open range runs to the end.
  expect(await (await read('bytes=4-')).text()).toBe('krift')
  // An hour is past the life of the address, though the file itself is still listed below.
  workspace.core.clock.advance(3_600_000)
  expect((await read()).status).toBe(403)

  const { items } = await ingrid.get(`/conversations/${id}/files?company=solbakken&type=doc`)
  expect(items.map((item: any) => item.name)).toEqual(['kake.txt'])
})

test('a moved conversation is found under its new company, and the same command moves it once', async () => {
  const id = await idOf('Fredagskake')
  const move = async (key: string) => {
    const payload = { conversation_id: id, target_company: 'fjordfrakt' }
    const body = JSON.stringify({ type: 'chat.move', company: 'solbakken', idempotency_key: key, payload })
    return (await (await ingrid.fetch('/api/commands?company=solbakken', { method: 'POST', body })).json()).command
  }
  const moved = await move('k1')
  expect(moved).toMatchObject({ status: 'confirmed', result: { conversation_id: id, target_company: 'fjordfrakt' } })
  // The repeated key gives back the first result. A new key is a new command, and it fails because
  // the conversation has left solbakken.
  expect(await move('k1')).toEqual(moved)
  expect(await move('k2')).toMatchObject({ status: 'failed' })
  const old = await ingrid.fetch(`/api/team-chat/conversations/${id}?company=solbakken`)
  // Puts the outcome and the body in one array, so both are checked together. The refusal also
  // names the new company, which lets a client follow the conversation.
  expect([old.ok, await old.json()]).toMatchObject([
    false,
    { code: 'conversation_moved', conversation_id: `fjordfrakt:${id}` },
  ])
  const jonas = createCaller(workspace, 'Jonas')
  // Members come along in the move, here as a guest of the new company.
  expect((await jonas.get(`/conversations/${id}?company=fjordfrakt`)).conversation.guest).toBe(true)
})

test('slow work that breaks undoes what it wrote, and the next goes on', async () => {
  const { commands, db, clock } = workspace.core
  const renamed = (name: string) => db.run('UPDATE companies SET name = ? WHERE slug = ?', name, 'solbakken')
  const done: string[] = []
  // The rename is written first, and then trim is called on the missing first element of an empty
  // array. The work thus throws with a change already made, which has to be undone.
  commands.handle('test.break', { takesMs: 10, work: () => renamed('Nei') && ([] as string[])[0]!.trim() })
  commands.handle('test.work', { takesMs: 10, work: () => done.push('worked') })
  const begin = (type: string) =>
    commands.run(ingrid.email, { type, company: 'solbakken', idempotency_key: type, payload: {} }).command_id
  // Both are begun before the clock moves, so the second is already waiting when the first breaks.
  const ids = [begin('test.break'), begin('test.work')]
  clock.advance(10)
  const log = vi.spyOn(console, 'error').mockReturnValue()
  expect(ids.map(id => commands.read(ingrid.email, 'solbakken', id)?.status)).toEqual(['failed', 'confirmed'])
  log.mockRestore()
  // The company has its old name again, and the work after the failure was still done.
  expect([done, workspace.core.people.company('solbakken')?.name]).toEqual([['worked'], 'Solbakken Bakeri'])
})

test('an invitation lets outsiders in only when it says so, and not after it was taken back', async () => {
  const id = await idOf('Fakturaer')
  const kjell = createCaller(workspace, 'Kjell')
  const invite = (body: object) => ingrid.post(`/conversations/${id}/invite?company=solbakken`, body)
  const join = (token: string) =>
    kjell.status('POST', '/invites/join?company=solbakken', { conversation_id: id, token })
  // An outsider with a valid token is still refused with 403, because this invitation doesn't
  // allow guests.
  expect(await join((await invite({ days: 7 })).token)).toBe(403)
  const { token } = await invite({ days: 7, allow_guests: true })
  // 43 characters are what 32 bytes take in base64url without padding.
  expect(token).toMatch(/^[\w-]{43}$/)
  await ingrid.call('DELETE', `/conversations/${id}/invite?company=solbakken`)
  // Once taken back, the token is unknown, hence 404 and not 403.
  expect(await join(token)).toBe(404)
  expect(await join((await invite({ days: 1, allow_guests: true })).token)).toBe(200)
  expect((await kjell.get(`/conversations/${id}?company=solbakken`)).conversation.my_role).toBe('guest')
})

test('search finds what I may read, whatever the case', async () => {
  const { results } = await ingrid.get('/search?company=solbakken&q=VANN')
  expect(results.map((hit: any) => hit.snippet)).toEqual([expect.stringContaining('mer vann')])
  // The snippet doesn't hold the word searched for: a card is found by its type and shown by its
  // text.
  const cards = (await ingrid.get('/search?company=solbakken&q=socialPost')).results
  expect(cards.map((hit: any) => hit.snippet)).toContain('Vi er på nett! 😄\nKort')
  const tariq = createCaller(workspace, 'Tariq')
  // Direct chats that the caller isn't part of give no hits, not even an error.
  expect((await tariq.get('/search?company=direct&q=rundstykker')).results).toEqual([])
})

test('people and what they wrote outlive a restart, with the same passwords', async () => {
  const data = mkdtempSync(join(tmpdir(), 'zelto-workspace-'))
  const first = createWorkspace({ data })
  const written = createCaller(first, 'Ingrid')
  const { conversation } = await written.post('/conversations?company=direct', {
    member_emails: [first.people[4]!.email],
  })
  await written.post(`/conversations/${conversation.conversation_id}/messages?company=direct`, { body: 'Hei' })
  // Closed before the second workspace opens the same directory, as in a real restart.
  first.close()

  const second = createWorkspace({ data })
  expect(second.people).toEqual(first.people)
  // Fresh writes may still be only in the write-ahead log, so both files are read. In latin1 each
  // byte becomes one character, which makes binary files searchable as text.
  const stored = ['workspace.db', 'workspace.db-wal'].map(name => readFileSync(join(data, name), 'latin1')).join()
  // Finding the address shows that the search works on these files, so not finding the password
  // below means something.
  expect(stored).toContain(first.people[0]!.email)
  expect(stored).not.toContain(first.people[0]!.password)
  const row = await createCaller(second, 'Ingrid').get(`/conversations/${conversation.conversation_id}?company=direct`)
  expect(row.conversation.last_message_preview).toBe('Hei')
  // The files are let go before their directory is removed.
  second.close()
  rmSync(data, { recursive: true })
})
