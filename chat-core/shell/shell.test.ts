/*
 * Runs the shell, manifest and capabilities stores against a workspace whose answers can be made
 * to fail or come late. Accounts and companies are changed through the chat store, and the other
 * stores follow it, so a store has to be created before the change that it shall notice. What
 * arrives later than the call returns is awaited with eventually.
 */
import { expect, test } from 'vitest'
import { directWith, INGRID, JONAS, sessionOf } from '../chat/testing/client.ts'
import { fastClock } from '../chat/testing/clock.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { createVaultStore } from '../vault/vaultStore.ts'
import { createVoucherStore } from '../vouchers/voucherStore.ts'
import { createCapabilitiesStore } from './capabilities.ts'
import { createAppManifestStore } from './manifest.ts'
import { createShellStore } from './shell.ts'

const office = withWorkspace()

test('whoever asks for a conversation sees it, wherever in the app they were', async () => {
  const chat = await office.signIn(INGRID)
  const shell = createShellStore(chat)
  const { setTab, show } = shell.getState()
  const ref = directWith(chat, JONAS)
  setTab('drive')
  // Somebody may be writing in the group dialog, so it alone survives. The others, and a contact
  // card that isn't being edited, go when the opening calls setTab.
  for (const kind of ['group', 'drawer', 'settings', 'newMessage'] as const) show({ kind })
  show({ kind: 'contactCard', email: JONAS })
  await chat.getState().openConversation(ref)
  expect(shell.getState()).toMatchObject({ tab: 'chats', overlays: [{ kind: 'group' }] })

  // Fetching the thread anew is no request to see it, so the section stays. Opening the
  // conversation that is already active is one, and leads back.
  setTab('drive')
  await chat.getState().refreshThread()
  expect(shell.getState().tab).toBe('drive')
  await chat.getState().openConversation(ref)
  expect(shell.getState().tab).toBe('chats')
})

test('what was said of a conversation that is not there goes with another section', async () => {
  const chat = await office.signIn(INGRID)
  const { setTab } = createShellStore(chat).getState()
  await chat.getState().openConversation('solbakken:unknown')
  expect(chat.getState().error).not.toBeNull()
  // The error goes because the tab really changes from chats to drive; choosing chats again would
  // leave it.
  setTab('drive')
  expect(chat.getState().error).toBeNull()
})

test('another account closes the dialogs about the one before, and an invitation stays', async () => {
  const chat = await office.signIn(INGRID)
  const shell = createShellStore(chat)
  const { setCompanyFilter, show } = shell.getState()
  setCompanyFilter('solbakken')
  show({ kind: 'contactCard', email: JONAS })
  // The link is what keeps this dialog: without one it would close like the contact card.
  show({ kind: 'invite', link: 'https://stage.zelto.localhost/i/1' })
  await chat.getState().adoptSession(sessionOf(JONAS))
  expect(shell.getState()).toMatchObject({ companyFilter: '', overlays: [{ kind: 'invite' }] })
})

test('each company has its own menu, and a failure keeps the last one until the server is back', async () => {
  const chat = await office.signIn(INGRID)
  const manifests = createAppManifestStore(chat, { clock: fastClock(500) })
  const templates = () => manifests.getState().manifest.templates.length
  await manifests.getState().load()
  expect(templates()).toBeGreaterThan(0)

  office.workspace.faults.add({ path: '/api/chat-app/manifest', status: 503 })
  const before = manifests.getState().manifest
  await manifests.getState().load()
  // The same object, not just an equal one: a failure writes nothing while the known manifest
  // belongs to the open company.
  expect(manifests.getState().manifest).toBe(before)
  // Nothing is known of this company yet, so the failure puts the built-in manifest there, with 0
  // templates. After the faults are cleared, the repeated question fills it without another load()
  // here.
  await chat.getState().selectCompany('fjordfrakt')
  await eventually(() => expect(templates()).toBe(0))
  office.workspace.faults.clear()
  await eventually(() => expect(templates()).toBeGreaterThan(0))

  // An empty company asks the server nothing; the change itself brings back the built-in manifest
  // and forgets the entity tag.
  await chat.getState().selectCompany('')
  expect(templates()).toBe(0)
  await chat.getState().selectCompany('fjordfrakt')
  await eventually(() => expect(templates()).toBeGreaterThan(0))
})

test('what is told late of a company that was left holds nowhere', async () => {
  const chat = await office.signIn(INGRID)
  const manifests = createAppManifestStore(chat)
  const templates = () => manifests.getState().manifest.templates.map(({ name }) => name)
  const late = { menu: {}, templates: [{ template_key: 'late', name: 'For sent' }] }
  office.workspace.faults.add({ path: '/manifest', query: 'company=solbakken', delay: 50, status: 200, body: late })
  // Not awaited, so that the company changes while this answer is still under way. Awaiting it
  // further down makes sure that it has come, and been dropped, before the last check.
  const loading = manifests.getState().load()
  await chat.getState().selectCompany('fjordfrakt')
  await eventually(() => expect(templates()).toContain('Vaktlag'))
  await loading
  expect(templates()).toContain('Vaktlag')
})

test('an account may use what the server says, and nothing of it is left for the next one', async () => {
  const chat = await office.signIn(INGRID)
  const capabilities = createCapabilitiesStore(chat)
  await chat.getState().selectCompany('fjordfrakt')
  await eventually(() => expect(capabilities.getState().admin).toBe(true))
  office.workspace.faults.add({ path: '/api/me', cut: true })
  await chat.getState().selectCompany('solbakken')
  // The cut answer takes nothing away: what was known of the account holds across its companies.
  expect(capabilities.getState().admin).toBe(true)
  await chat.getState().adoptSession(sessionOf(JONAS))
  // Undefined and not false, since canStay takes a false as a reason to send somebody away.
  expect(capabilities.getState().admin).toBeUndefined()
})

test.each([503, 403, 401])('what a server that said %i would not tell is asked again', async status => {
  const chat = await office.signIn(INGRID)
  const clock = fastClock(500)
  const vouchers = createVoucherStore(chat, { notices: createNoticeStore() })
  const vault = createVaultStore(chat, { notices: createNoticeStore(), clock })
  const capabilities = createCapabilitiesStore(chat, { vault, vouchers }, { clock })
  for (const path of ['/api/me', '/api/auth/session', '/zelto-pay', '/zelto-calendar', '/voucher-workbench']) {
    office.workspace.faults.add({ path, status, times: 2 })
  }
  await chat.getState().selectCompany('fjordfrakt')
  await chat.getState().selectCompany('solbakken')
  // Vault and vouchers come from stores of their own that are handed in, so this also waits until
  // those have recovered.
  await eventually(() => expect(capabilities.getState()).toMatchObject(
    { admin: true, calendar: true, pay: true, vault: true, vouchers: true }))
})
