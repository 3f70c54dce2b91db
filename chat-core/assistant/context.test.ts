import { afterEach, beforeEach, expect, test } from 'vitest'
import { createWorkspace, type Workspace } from '../../workspace-server/workspace.ts'
import { createArtifactsStore } from '../artifacts/artifactsStore.ts'
import type { ArtifactsStore } from '../artifacts/state.ts'
import type { ChatStore } from '../chat/state.ts'
import { INGRID, JONAS, directWith, signIn } from '../chat/testing/client.ts'
import { createDriveSortStore } from '../drive/sorting.ts'
import { createDriveStore } from '../drive/driveStore.ts'
import { createShellStore, type ShellStore } from '../shell/shell.ts'
import { createChatCache } from '../storage/chatCache.ts'
import { companyToAsk } from './ask.ts'
import { createAssistantStore } from './assistantStore.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { followPages } from './context.ts'
import { createAssistantNavigation } from './navigation.ts'
import type { AssistantStore } from './state.ts'
import { createVoiceStore } from './voice/voiceStore.ts'

let workspace: Workspace
let chat: ChatStore
let artifacts: ArtifactsStore
let shell: ShellStore
let assistant: AssistantStore
let stop: () => void
beforeEach(async () => {
  workspace = createWorkspace()
  chat = await signIn(workspace, INGRID)
  await chat.getState().selectCompany('solbakken')
  shell = createShellStore(chat)
  assistant = createAssistantStore(chat)
  const drive = createDriveStore(chat, { driveSort: createDriveSortStore(), notices: createNoticeStore() })
  artifacts = createArtifactsStore(chat, { cache: createChatCache(null) })
  const voice = createVoiceStore(chat, { assistant, navigation: createAssistantNavigation(), notices: createNoticeStore() })
  stop = followPages({ artifacts, assistant, chat, drive, shell, voice })
})
afterEach(() => {
  stop()
  chat.getState().close()
  workspace.close()
})

const context = () => assistant.getState().context
const rowIn = (company: string) => chat.getState().conversations.find(row => row.company_slug === company && row.mode !== 'secure')!

test('Nuvra hears where the person is', async () => {
  expect(context()).toEqual({ client: 'solbakken', path: 'zelto-chat/chats', title: 'Samtaler', objectType: 'conversation' })
  const row = rowIn('fjordfrakt')
  await chat.getState().openConversation(row.conversation_id)
  expect(context()).toMatchObject({ client: 'fjordfrakt', objectId: row.conversation_id, companyLabel: 'Fjordfrakt Transport' })
  await chat.getState().openConversation(directWith(chat, JONAS))
  expect(context().client).toBe('solbakken')
  // A guest may ask nothing in the host's company.
  const asGuest = { ...row, guest: true }
  chat.setState({ conversations: [asGuest], activeId: row.conversation_id })
  expect([context().client, context().companyLabel, companyToAsk(asGuest)]).toEqual(['solbakken', undefined, undefined])
  shell.getState().show({ kind: 'settings' })
  expect(context()).toEqual({ client: 'solbakken', path: 'zelto-chat/settings', title: 'Innstillinger' })
  shell.getState().setTab('artifacts')
  artifacts.setState({ activeId: 'plan' })
  expect(context()).toMatchObject({ path: 'zelto-chat/artifacts', objectId: 'plan' })
})

test('what is taken along to Nuvra stays in its company, until another is chosen', async () => {
  await chat.getState().openConversation(rowIn('fjordfrakt').conversation_id)
  assistant.getState().startNew()
  assistant.getState().setDraft('Hva betyr dette?')
  shell.getState().setTab('nuvra')
  expect(context().client).toBe('fjordfrakt')
  expect(assistant.getState().draft).toBe('Hva betyr dette?')
  await assistant.getState().send('Hva betyr dette?')
  const { id } = assistant.getState().active!
  assistant.getState().close()
  expect(context().client).toBe('solbakken')
  await assistant.getState().refresh()
  expect(assistant.getState().conversations.some(row => row.id === id)).toBe(false)

  assistant.getState().startNew()
  await chat.getState().selectCompany('fjordfrakt')
  expect(assistant.getState().active).toBeNull()
  await assistant.getState().refresh()
  expect(assistant.getState().conversations[0]?.id).toBe(id)
})

test('a filtered list means nothing to the section of Nuvra', () => {
  shell.getState().setCompanyFilter('fjordfrakt')
  expect(context().client).toBe('fjordfrakt')
  shell.getState().setCompanyFilter('direct')
  expect(context().client).toBe('solbakken')
  shell.getState().setCompanyFilter('fjordfrakt')
  shell.getState().setTab('nuvra')
  expect(context().client).toBe('solbakken')
  // An answer that is read on there isn't cut by the way back.
  shell.getState().setCompanyFilter('')
  assistant.getState().startNew()
  shell.getState().setTab('drive')
  expect(assistant.getState().active).not.toBeNull()
})
