// @vitest-environment happy-dom
import type { ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { Headers, Request, Response } from 'undici'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createAgentsStore } from '../../chat-core/agents/agentsStore.ts'
import { parseRef } from '../../chat-core/api/refs.ts'
import { createComposerStore } from '../../chat-core/chat/composer.ts'
import { createConversationActions } from '../../chat-core/chat/conversationActions.ts'
import { findRow } from '../../chat-core/chat/rows.ts'
import type { ChatStore } from '../../chat-core/chat/state.ts'
import { createWire, directWith, INGRID, JONAS } from '../../chat-core/chat/testing/client.ts'
import { eventually, withWorkspace } from '../../chat-core/chat/testing/office.ts'
import { createSecureStore } from '../../chat-core/secure/store.ts'
import { createCapabilitiesStore } from '../../chat-core/shell/capabilities.ts'
import { createAppManifestStore } from '../../chat-core/shell/manifest.ts'
import { createShellStore, type ShellStore } from '../../chat-core/shell/shell.ts'
import { AgentsDialog } from '../agents/AgentsDialog.tsx'
import { HostProvider } from '../host.tsx'
import { StoresProvider, type Stores } from '../stores.tsx'
import { ContactCard } from './ContactCard.tsx'
import { ContactPicker } from './ContactPicker.tsx'
import { GroupDialog } from './GroupDetails.tsx'
import { NewGroup } from './NewGroup.tsx'
import { NewMessage } from './NewMessage.tsx'

/**
 * One workspace serves the tests of this file, so the conversations and names that one test makes
 * must not disturb the next.
 */
const office = withWorkspace()
let root: Root
let page: HTMLElement
// Each test gets its own element and React root, so no dialog of an earlier one can be found by
// the queries on `page`.
beforeEach(() => {
  // Those of the page's stand-in send no cookies.
  for (const [name, real] of Object.entries({ Headers, Request, Response })) vi.stubGlobal(name, real)
  page = document.body.appendChild(document.createElement('div'))
  root = createRoot(page)
})
// Unmounting comes first, so that the effects of the dialogs are cleaned up while their element is
// still in the document.
afterEach(() => {
  root.unmount()
  page.remove()
  vi.unstubAllGlobals()
})

/** Answers the store of what lies over the frame. */
function show(chat: ChatStore, dialog: ReactNode): ShellStore {
  // Every call builds new stores around the chat that is passed: overlays don't carry over from
  // one `show` to the next, but conversations do. Only these stores exist here, and the cast below
  // hides that from the compiler, so a dialog that reads another one gets undefined.
  const stores = {
    chat,
    agents: createAgentsStore(chat),
    capabilities: createCapabilitiesStore(chat),
    composer: createComposerStore(chat),
    conversationActions: createConversationActions(chat),
    manifests: createAppManifestStore(chat),
    secure: createSecureStore(),
    shell: createShellStore(chat),
  }
  // Rendered synchronously, so the caller can look for fields and buttons as soon as `show`
  // returns.
  flushSync(() => root.render(
    <HostProvider host={{ openLink: async () => {} }}>
      <StoresProvider stores={stores as Partial<Stores> as Stores}>{dialog}</StoresProvider>
    </HostProvider>,
  ))
  return stores.shell
}

/** An icon may stand before the label. */
const button = (label: string) =>
  Array.from(page.querySelectorAll('button')).find(one => one.textContent.trim().endsWith(label))!
/**
 * Takes the first button in page order whose text ends with the label. Without a match the click
 * throws, which fails the test at that spot.
 */
const press = (label: string) => flushSync(() => button(label).click())

/**
 * Calls the value setter of the field's prototype, which serves inputs and text areas alike, and
 * then reports the change with an event.
 */
function type(field: HTMLInputElement | HTMLTextAreaElement, text: string): void {
  // Set on the field itself, the text would be no news to React.
  Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')!.set!.call(field, text)
  // It has to bubble, because React listens at the root and not at the field.
  flushSync(() => field.dispatchEvent(new Event('input', { bubbles: true })))
}

test('no card is sent and no conversation opens once the person has closed the dialog', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  // `choose` doesn't wait between typing and Enter, so the directory must be there already.
  await chat.getState().loadDirectory()
  const ref = directWith(chat, JONAS)
  // Gives `activeId` a known value: if a closed dialog still opened Silje's conversation, it would
  // no longer be `ref`.
  await chat.getState().openConversation(ref)

  async function choose() {
    const search = page.querySelector<HTMLInputElement>('[aria-label="Søk etter en kollega"]')!
    type(search, 'Silje')
    search.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }))
  }
  // Takes the dialog off the page after its request has begun and before `goOn` lets it finish, so
  // the answer meets a component that is gone.
  async function chooseAndLeave(dialog: ReactNode, path: string) {
    show(chat, dialog)
    const goOn = await wire.hold(path, choose)
    flushSync(() => root.render(null))
    await goOn()
  }
  const onClose = vi.fn()
  await chooseAndLeave(<ContactPicker onClose={onClose} />, '/contact')
  await chooseAndLeave(<NewMessage onClose={onClose} />, '/team-chat/conversations')
  const withSilje = () => directWith(chat, 'silje.moen@solbakken.example')
  // Silje's conversation turning up shows that the held request did its work. Without this wait
  // the checks below could pass merely by coming too early.
  await eventually(withSilje)
  // That nothing happens can't be awaited, so a message sent by mistake gets 100 ms to appear.
  await new Promise(done => setTimeout(done, 100))
  // Counts over the whole test. The pattern is bound to the end, so a longer path that merely
  // contains `/messages` isn't counted.
  const sent = () => wire.calls.filter(call => /^POST .*\/messages$/.test(call)).length
  expect(sent()).toBe(0)
  expect(chat.getState().activeId).toBe(ref)
  // It would close whatever else is open by then.
  expect(onClose).not.toHaveBeenCalled()

  // The same steps without leaving, to show that they do send and open something. Exactly one
  // message also means that the first half has added none.
  show(chat, <ContactPicker onClose={onClose} />)
  await choose()
  await eventually(() => expect(sent()).toBe(1))
  const shell = show(chat, <NewMessage onClose={onClose} />)
  // `onClose` is a mock that closes nothing, so the overlay must leave the store by another way
  // for the list to be empty at the end.
  shell.getState().show({ kind: 'newMessage' })
  await choose()
  await eventually(() => expect(chat.getState().activeId).toBe(withSilje()))
  expect(shell.getState().overlays).toEqual([])
})

test('a group keeps its new name when another owner, who saw the old one, changes what it is about', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  // A second sign-in with a store of its own, through which the title changes behind the back of
  // the open dialog.
  const elsewhere = await office.signIn(INGRID)
  const ref = chat.getState().conversations.find(row => row.title === 'Fredagskake')!.conversation_id
  const onClose = vi.fn()
  show(chat, <GroupDialog conversation={ref} onClose={onClose} />)
  const { updateConversation } = createConversationActions(elsewhere)
  await updateConversation(ref, { title: 'Lørdagskake' })
  await chat.getState().refreshConversations()
  // Three titles are now in play: the dialog was opened with Fredagskake, this list says
  // Lørdagskake, and the last update makes it Søndagskake. Saving the topic must bring back
  // neither of the first two.
  const { conversations } = chat.getState()
  await updateConversation(ref, { title: 'Søndagskake' })
  // The list may be an old one.
  flushSync(() => chat.setState({ conversations }))

  const topic = page.querySelector<HTMLTextAreaElement>('[aria-label="Emne for samtalen"]')!
  type(topic, 'Hvem baker?')
  // Holding the request to this conversation leaves time to look at the dialog while it is saving.
  const goOn = await wire.hold(`/${parseRef(ref).id}`, async () => press('Lagre endringer'))
  // More words would go with the dialog.
  expect(topic.readOnly).toBe(true)
  await goOn()
  await eventually(() => expect(onClose).toHaveBeenCalled())
  // Read through the other sign-in after a refresh, so the check doesn't rest on what the saving
  // store believes.
  await elsewhere.getState().refreshConversations()
  expect(findRow(elsewhere.getState().conversations, ref)).toMatchObject({ title: 'Søndagskake', topic: 'Hvem baker?' })
})

test('a conversation that opens slowly leaves the group alone that the person begins meanwhile', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const onClose = vi.fn()
  const shell = show(chat, <ContactCard email={JONAS} onClose={onClose} />)
  shell.getState().show({ kind: 'group', conversation: directWith(chat, JONAS) })
  // The button is pressed and its request held, so that the new group below is begun while the
  // conversation is still opening.
  const goOn = await wire.hold('/messages', async () => press('Skriv'))
  shell.getState().show({ kind: 'group' })
  await goOn()
  await eventually(() => expect(onClose).toHaveBeenCalled())
  // For arrays `toMatchObject` compares the length too, so exactly one overlay may be left.
  expect(shell.getState().overlays).toMatchObject([{ kind: 'group' }])
})

test('a group and an agent that were begun before the new account has its company are made in that one', async () => {
  const chat = await office.signIn(JONAS)
  const { selectCompany } = chat.getState()
  const onClose = vi.fn()
  const titled = (title: string) => chat.getState().conversations.filter(row => row.title === title)
  const fill = (label: string, text: string) => type(page.querySelector(`[aria-label="${label}"]`)!, text)
  // The form is filled before this runs and isn't touched again, so what was typed has to survive
  // the change of company.
  async function pressOnceCompanyIsKnown(label: string) {
    expect(button(label).disabled).toBe(true)
    await selectCompany('solbakken')
    await eventually(() => expect(button(label).disabled).toBe(false))
    press(label)
  }

  // Without a company the dialog starts with its button disabled, which the helper checks first.
  await selectCompany('')
  show(chat, <NewGroup onClose={onClose} />)
  press('Kanal')
  fill('Navn på samtalen', 'Nye ovner')
  await pressOnceCompanyIsKnown('Opprett samtale')
  await eventually(() => expect(titled('Nye ovner')).toMatchObject([{ company_slug: 'solbakken' }]))
  await eventually(() => expect(onClose).toHaveBeenCalledTimes(1))

  // Back to no company, so that the agent begins under the same conditions as the group did.
  await selectCompany('')
  show(chat, <AgentsDialog onClose={onClose} />)
  press('Ny agent')
  fill('Navn på agenten', 'Melet')
  fill('Oppdrag', 'Følg med på melet.')
  await pressOnceCompanyIsKnown('Lag agenten')
  await eventually(() => expect(titled('Melet')).toMatchObject([{ company_slug: 'solbakken' }]))
  // Both dialogs share one mock, hence two calls in all after the one counted above.
  await eventually(() => expect(onClose).toHaveBeenCalledTimes(2))
})
