/*
 * Drives the vault store through a signed-in chat store, with a clock that the tests move by hand
 * and faults that delay, refuse or cut the server's answers. Most tests begin an action, let
 * something get in its way, and then check both what the action answered and what the state shows.
 * The recurring rule is that an answer counts for the entry, company and account it was asked for,
 * and that a lost answer is never taken for a refusal. The table at the end checks the error texts
 * without a store.
 */
import { expect, test } from 'vitest'
import { createWire, INGRID, JONAS, sessionOf } from '../chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { vaultErrorMessage } from './errors.ts'
import { createVaultStore, isVaultLocked } from './vaultStore.ts'
import { ZeltoHttpError } from '../api/client.ts'

const office = withWorkspace()

/**
 * Signs in anew at each call but on the same workspace, so a second call in one test acts as
 * another client. The companies must have arrived before one can be selected, hence the wait.
 * `vault` is the store's `getState`: calling it reads the state of that moment, so it has to be
 * called again after a change.
 */
async function openVault(email = INGRID) {
  const wire = createWire(office.workspace, email)
  const chat = await office.signIn(email, { fetch: wire.fetch })
  await eventually(() => expect(chat.getState().companies.length).toBeGreaterThan(0))
  await chat.getState().selectCompany('solbakken')
  // Time stands still unless a test moves `at`, and timers wait in the set until a test runs them.
  // Moving the clock fires none of them.
  const clock = { at: Date.now(), timers: new Set<() => void>() }
  const notices = createNoticeStore()
  const store = createVaultStore(chat, {
    notices,
    clock: {
      now: () => clock.at,
      // The callback serves as its own handle, which is how `clearTimeout` finds it in the set.
      // The delay is ignored.
      setTimeout: run => (clock.timers.add(run), run),
      clearTimeout: run => void clock.timers.delete(run as () => void),
    },
  })
  return { chat, clock, notices, store, vault: store.getState, wire }
}

/**
 * Scope and value are left out on purpose, as each test adds its own.
 */
const input = {
  name: 'Nøkkel', secret_type: 'api_key', username: '', target_url: '', notes: '', tags: '', visibility: 'team',
  allow_reveal: true,
}
const names = (secrets: readonly { name: string }[]) => secrets.map(({ name }) => name)
/**
 * Delays one answer by 60 ms, long enough to do something else meanwhile. `more` is laid on last
 * and can narrow the fault to one method.
 */
const slowly = (path: string, more: object = {}) => office.workspace.faults.add({ path, delay: 60, times: 1, ...more })

test('a value comes back as it was written, and nothing of it is left when it is hidden', async () => {
  const { clock, store, vault } = await openVault()
  await vault().refresh()
  // 4017 characters with both kinds of line break and a space at the end, so trimming, cutting or
  // evening out the line breaks would show.
  const value = `-----BEGIN-----\n${'abc/+=\r\n'.repeat(500)} `
  const saved = await vault().save({ ...input, scope: 'company', value }, { company: 'solbakken' })
  expect(vault().secrets[0]).toEqual(saved)
  await vault().open(saved!.secret_id)
  await vault().reveal()
  expect(vault().revealed).toMatchObject({ value, until: clock.at + 30_000 })
  // Fires the timers without moving the clock; the one that hides the value after 30 seconds is
  // among them.
  for (const run of clock.timers) run()
  await vault().loadAudit()
  expect(vault().events.map(({ action }) => action)).toEqual(['revealed', 'created'])
  office.workspace.faults.add({ path: '/audit', status: 500, times: 1 })
  await vault().loadAudit()
  // The two empty objects check the number of events: a failed load keeps the two that were there.
  expect(vault()).toMatchObject({ events: [{}, {}], loadingEvents: false, eventsError: 'Fikk ikke svar fra Zelto. Prøv igjen.' })
  // Searches the whole state as text, so a copy of the value left in some other field would be
  // found too.
  expect(JSON.stringify(store.getState())).not.toContain('BEGIN')
})

test('a value that is on its way when the window loses the focus, or the entry is left, never shows', async () => {
  const { vault } = await openVault()
  // Four ways to leave, the last by opening another entry. Each round opens its entry again,
  // because the one before has left it.
  for (const leave of [() => vault().hide(), () => vault().close(), () => vault().lock(), () => void vault().open('alarm')]) {
    await vault().open('kortterminal')
    slowly('/reveal')
    const showing = vault().reveal()
    leave()
    // Read before the delayed answer is in: leaving ends the revealing at once. The answer that
    // follows must not bring the value back.
    expect(vault().revealing).toBe(false)
    await showing
    expect(vault().revealed).toBeNull()
  }
})

test('the vault opens for the person alone, for ten minutes', async () => {
  const { clock, vault, wire } = await openVault()
  let isPerson = false
  // The hook reads the variable when it is called, so changing `isPerson` later changes its
  // answer.
  vault().setUnlockHook(async () => isPerson)
  await vault().refresh()
  expect([await vault().unlock(), vault().unlockError]).toEqual([false, 'Vi fikk ikke bekreftet at det er deg. Prøv igjen.'])
  // The refresh above was asked for while the vault was locked, and nothing may have gone to the
  // server.
  expect(wire.count('/vault/')).toBe(0)
  isPerson = true
  expect(await vault().unlock()).toBe(true)
  await vault().refresh()
  await vault().open('kortterminal')
  // Exactly 600 000 ms after unlocking the vault is still open and the value shows. One
  // millisecond more, after hiding, and the next reveal empties the vault instead of sending
  // anything.
  clock.at += 600_000
  await vault().reveal()
  expect(vault().revealed).not.toBeNull()
  expect(vault().lockIfLapsed()).toBe(false)
  vault().hide()
  clock.at += 1
  const sent = wire.count('/vault/')
  await vault().reveal()
  expect(vault()).toMatchObject({ active: null, secrets: [], unlockedAt: null })
  expect(wire.count('/vault/')).toBe(sent)
  await vault().unlock()
  // A clock that reads earlier than the unlocking counts as locked, so setting it back doesn't
  // keep the vault open longer.
  expect(isVaultLocked(vault(), clock.at - 1)).toBe(true)
})

test('once the server took the grant it is shared, whatever the next call says', async () => {
  const { vault } = await openVault()
  await vault().open('kortterminal')
  // Hits reading the entry but not the grant itself. The grant went through, so `share` answers
  // true and the new grantee is in the list all the same.
  office.workspace.faults.add({ path: '/secrets/kortterminal', method: 'GET', status: 500 })
  expect(await vault().share(JONAS, 'view')).toBe(true)
  expect(vault()).toMatchObject({ saveError: null, saving: false })
  expect(vault().active!.shares).toContainEqual({ grantee_email: JONAS, level: 'view' })
  expect(await vault().share('x@y.example', 'view')).toBe(false)
  expect(vault().saveError).toBe('Du kan bare dele med kolleger som har tilgang hit.')
})

test('after a lost answer the vault shows who has access, and that no answer came', async () => {
  const { vault } = await openVault()
  // Fills the list first: in an empty one the missing name further down would prove nothing.
  await vault().refresh()
  await vault().open('kortterminal')
  const grantees = () => vault().active!.shares.map(one => one.grantee_email)
  // The slash at the end aims at the actions below the entry, not at reading it. The server
  // carries the action out and its answer is cut, so the call answers false although the change
  // was made.
  const loseAnswer = () => office.workspace.faults.add({ path: '/secrets/kortterminal/', method: 'POST', cut: true, times: 1 })
  loseAnswer()
  expect(await vault().share(JONAS, 'view')).toBe(false)
  // The truth comes with a later reading of the entry, after `share` has already answered, hence
  // the wait.
  await eventually(() => expect(grantees()).toContain(JONAS))
  loseAnswer()
  expect(await vault().unshare(JONAS)).toBe(false)
  await eventually(() => expect(grantees()).not.toContain(JONAS))
  loseAnswer()
  expect(await vault().setStatus('disabled')).toBe(false)
  await eventually(() => expect(vault().active!.secret.status).toBe('disabled'))
  expect(names(vault().secrets)).not.toContain('Kortterminalen i butikken')
  // Reading the entry again doesn't clear the message: the person still learns that no answer
  // came.
  expect(vault().saveError).toBe('Fikk ikke svar fra Zelto. Prøv igjen.')
})

test('a new entry whose answer got lost is saved once, with what was changed since', async () => {
  const { vault } = await openVault()
  const save = (value: string, more: object = {}) =>
    vault().save({ ...input, ...more, scope: 'company', value }, { company: 'solbakken' })
  const loseAnswer = () => office.workspace.faults.add({ path: '/vault/secrets', method: 'POST', cut: true, times: 1 })
  loseAnswer()
  expect(await save('x')).toMatchObject({ name: 'Nøkkel' })

  // Now looking for the entry fails as well, so nobody can tell whether it was saved. The save
  // answers null, and the message says that it may be there.
  loseAnswer()
  slowly('/vault/secrets', { method: 'GET' })
  office.workspace.faults.add({ path: '/vault/secrets', method: 'GET', status: 503, times: 1 })
  expect(await save('y', { name: 'Alarm ny' })).toBeNull()
  expect(vault().saveError).toContain('kan være lagret likevel')
  await eventually(() => expect(names(vault().secrets)).toContain('Alarm ny'))
  // The third press has another name and value, yet goes into the entry that the second one left
  // behind instead of making one more.
  const saved = await save('z', { name: 'Alarm på lageret' })
  await vault().refresh()
  // The space after 'Alarm' leaves out 'Alarmen i bakeriet'. Two names remain from three saves, as
  // 'Alarm ny' has been renamed.
  expect(names(vault().secrets).filter(name => /^(Alarm |Nøkkel)/.test(name)).toSorted()).toEqual(['Alarm på lageret', 'Nøkkel'])
  await vault().open(saved!.secret_id)
  await vault().reveal()
  expect(vault().revealed?.value).toBe('z')
})

test('what was lost of one entry changes none that is begun later, nor one in another place', async () => {
  const { vault } = await openVault()
  const save = (name: string, scope: 'company' | 'personal') =>
    vault().save({ ...input, name, scope, value: name }, { company: 'solbakken' })
  const loseNext = () => {
    office.workspace.faults.add({ path: '/vault/secrets', method: 'POST', cut: true, times: 1 })
    slowly('/vault/secrets', { method: 'GET' })
    office.workspace.faults.add({ path: '/vault/secrets', method: 'GET', status: 503, times: 1 })
  }
  loseNext()
  const late = save('Safen', 'company')
  // Locking while the save is under way also ends the entry that was being written, so its lost
  // try must not be taken up by 'Bankkortet'.
  vault().lock()
  expect(await late).toBeNull()
  expect(await save('Bankkortet', 'company')).toMatchObject({ name: 'Bankkortet' })
  await vault().refresh()

  loseNext()
  expect(await save('Dagboken', 'company')).toBeNull()
  // The lost try belongs to the company. An entry can't move to another scope, so this has to
  // become a new one and leave 'Dagboken' as it was.
  expect(await save('Dagboken min', 'personal')).toMatchObject({ scope: 'personal' })
  await vault().refresh()
  expect(names(vault().secrets)).toEqual(expect.arrayContaining(['Safen', 'Bankkortet', 'Dagboken']))
})

test('what is told of one change goes when that one is tried again, and no other', async () => {
  const { notices, vault } = await openVault()
  const told = () => notices.getState().notices.map(({ text }) => text)
  await vault().open('kortterminal')
  // Two refusals, one for sharing and one for the status. The empty body gives no detail, so the
  // texts that name the action are used.
  office.workspace.faults.add({ path: '/secrets/kortterminal/', method: 'POST', status: 400, body: {}, times: 2 })
  await vault().share(JONAS, 'view')
  await vault().setStatus('disabled')
  const both = ['Team-hvelv: Kunne ikke dele oppføringen.', 'Team-hvelv: Kunne ikke endre status.']
  expect(told()).toEqual(both)
  await vault().save({ ...input, scope: 'company', value: 'x' }, { company: 'solbakken' })
  expect(told()).toEqual(both)
  // The list is read after `share` has succeeded. Its own notice is gone, and the one about the
  // status stays.
  expect([await vault().share(JONAS, 'view'), told()]).toEqual([true, both.slice(1)])
})

test('whoever reads elsewhere that an entry got no answer hears that it may be there', async () => {
  const { notices, vault } = await openVault()
  office.workspace.faults.add({ path: '/vault/secrets', method: 'POST', status: 503 })
  const saving = vault().save({ ...input, scope: 'company', value: 'x' }, { company: 'solbakken' })
  // With the vault locked its own error is out of sight, so the warning has to reach the person as
  // a notice.
  vault().lock()
  await saving
  expect(notices.getState().notices).toMatchObject([{ text: expect.stringMatching(/^Team-hvelv: .+ kan være lagret likevel/) }])
})

test('what colleagues have changed since an entry was opened stays, but for what the person changed too', async () => {
  const { vault, wire } = await openVault()
  await vault().open('alarm')
  const entry = { company: 'solbakken', id: 'alarm' }
  const { secret: { notes } } = vault().active!
  // Another client on the same workspace changes three fields after the entry was opened above.
  const { vault: colleague } = await openVault()
  await colleague().saveChanges({ username: 'vakt-2', visibility: 'private', tags: 'vakt' }, entry)

  // Both changed the tags, and the person's 'alarm' wins over 'vakt'. User name and visibility
  // keep the other client's values, and the notes are as they were at the opening.
  expect(await vault().saveChanges({ tags: 'alarm', value: '4711' }, entry)).toMatchObject({
    name: 'Alarmen i bakeriet', username: 'vakt-2', visibility: 'private', tags: 'alarm', notes,
  })
  expect(vault().active!.secret.username).toBe('vakt-2')

  // The entry can't be read before saving, so what others changed is unknown. The save gives up,
  // and the count shows that no PUT was sent.
  office.workspace.faults.add({ path: '/secrets/alarm', method: 'GET', status: 503, times: 1 })
  const sent = wire.count('PUT')
  expect(await vault().saveChanges({ notes: 'x' }, entry)).toBeNull()
  expect([vault().saveError, wire.count('PUT')]).toEqual(['Fikk ikke svar fra Zelto. Prøv igjen.', sent])
})

test('the answer to a change counts for its own entry, company and account', async () => {
  const { chat, notices, vault } = await openVault()
  await vault().refresh()
  await vault().open('kortterminal')
  // The answer comes when 'alarm' is already open. It takes the disabled entry out of the list but
  // must not touch the one on the screen.
  slowly('/disable')
  const disabling = vault().setStatus('disabled')
  await vault().open('alarm')
  expect(await disabling).toBe(true)
  expect(vault().active!.secret).toMatchObject({ secret_id: 'alarm', status: 'active' })
  expect(names(vault().secrets)).not.toContain('Kortterminalen i butikken')

  // What was begun in one company is saved there, and the other's list stays clean.
  await chat.getState().selectCompany('fjordfrakt')
  await vault().refresh()
  await vault().reveal()
  expect(vault().revealError).toMatch(/bekrefter hvem du er/)
  // Compared by identity below: a save for the other company succeeds without even replacing this
  // company's list.
  const before = vault().secrets
  expect(await vault().save({ ...input, scope: 'company', value: 'x' }, { company: 'solbakken' })).toBeTruthy()
  expect(vault().secrets).toBe(before)

  // The account changes while the grant is under way. Its end must neither fill the new person's
  // vault nor tell them anything.
  slowly('/shares')
  const sharing = vault().share(JONAS, 'view')
  await chat.getState().adoptSession(sessionOf(JONAS))
  await sharing
  expect(vault()).toMatchObject({ active: null, secrets: [], saving: false })
  expect(notices.getState().notices).toEqual([])
})

test('only the newest list counts', async () => {
  const { chat, vault } = await openVault()
  // The first list is slowed so that it arrives after the narrower one. Taken in, it would put all
  // entries back under the search for 'alarm'.
  slowly('/vault/secrets')
  const old = vault().refresh()
  vault().setQuery('alarm')
  await vault().refresh()
  await old
  expect(names(vault().secrets)).toEqual(['Alarmen i bakeriet'])
  // The same with a change of company: the late list belongs to the former one, so the vault stays
  // empty and not loaded.
  slowly('/vault/secrets')
  const late = vault().refresh()
  await chat.getState().selectCompany('fjordfrakt')
  await late
  expect(vault()).toMatchObject({ secrets: [], loaded: false })
})

test('whoever is not staff, or cannot be asked, has no vault', async () => {
  const { clock, vault } = await openVault()
  vault().probe()
  await eventually(() => expect(vault().supported).toBe(true))
  const { epoch } = vault()
  office.workspace.faults.add({ path: '/api/auth/session', status: 500, times: 1 })
  vault().probe()
  await eventually(() => expect(vault().supported).toBe(false))
  // A new entry that somebody is writing would go with it.
  expect(vault().epoch).toBe(epoch)
  // The failed question left a timer behind. Running it asks again, and the vault is back without
  // anybody calling `probe`.
  for (const run of clock.timers) run()
  await eventually(() => expect(vault().supported).toBe(true))

  // A login that has run out hides a shown secret at once, also when it is renewed in the next moment.
  await vault().open('kortterminal')
  await vault().reveal()
  expect(vault().revealed).not.toBeNull()
  // The 401 comes once, so the renewed login works right after. The value is hidden all the same,
  // while the open entry and the epoch stay.
  office.workspace.faults.add({ path: '/api/auth/session', status: 401, times: 1 })
  vault().probe()
  await eventually(() => expect(vault().revealed).toBeNull())
  expect([vault().supported, vault().active?.secret.secret_id, vault().epoch]).toEqual([true, 'kortterminal', epoch])
})

// Each row is a status, the body and the text to expect. The first shows that `step_up_required`
// wins over both the 403 and its detail, and ' Nei. ' comes out trimmed. 'hemmelig' is the error's
// own message and in the last row also a code; the person gets the fallback and sees neither.
test.each([
  [403, { error: 'step_up_required', detail: 'x' }, /^Zelto vil at du bekrefter/],
  [429, { error: 'reveal_budget' }, /^Du har vist for mange/],
  [403, { detail: ' Nei. ' }, /^Nei\.$/],
  [403, {}, /^Du har ikke tilgang/],
  [404, { detail: 'x' }, /^Oppføringen finnes ikke/],
  [0, undefined, /^Fikk ikke svar/],
  [400, { detail: 'Mangler navn.' }, /^Mangler navn\.$/],
  [400, { error: 'hemmelig' }, /^Gikk ikke\.$/],
])('%i %j reads %s', (status, body, text) =>
  expect(vaultErrorMessage(new ZeltoHttpError(status, 'hemmelig', body), 'Gikk ikke.')).toMatch(text))
