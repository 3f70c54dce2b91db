// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { Headers, Request, Response } from 'undici'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getDriveFile } from '../../chat-core/api/drive.ts'
import { INGRID } from '../../chat-core/chat/testing/client.ts'
import { withWorkspace } from '../../chat-core/chat/testing/office.ts'
import { createDriveGrantsStore } from '../../chat-core/drive/grants.ts'
import { openRoom } from '../../chat-core/drive/testing/room.ts'
import { StoresProvider, type Stores } from '../stores.tsx'
import { DocumentAccess } from './DocumentAccess.tsx'
import { AccessSection } from './workspace/AccessSection.tsx'

const office = withWorkspace()
beforeEach(() => {
  // Tells React that act is in use here; without it React warns about updates in the test.
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
  // Those of the page's stand-in send no cookies.
  for (const [name, real] of Object.entries({ Headers, Request, Response })) vi.stubGlobal(name, real)
})
afterEach(() => vi.unstubAllGlobals())

// Both components work on one driveGrants store with a single targetId, so the section in the list
// could take the target from the open document when its own file changes.
test('access is given to the open document, whatever happens to the one that is chosen in the list behind it', async () => {
  const { chat, client, drive, driveUserNames } = await openRoom(office, INGRID)
  const chosen = await getDriveFile(client, 'leieavtale')
  const open = 'artifact-plan'
  const driveGrants = createDriveGrantsStore(chat, { driveUserNames })
  const root = createRoot(document.createElement('div'))
  // Holds just the stores that these two components need, hence the cast by way of Partial.
  const stores = { drive, driveGrants } as Partial<Stores> as Stores
  // A new revision gives AccessSection a changed file with the same id. The activeId is read when
  // show is called and not subscribed to, so opening or closing a document shows only after the
  // next call.
  const show = (revision: number) =>
    act(async () => root.render(
      <StoresProvider stores={stores}>
        <AccessSection file={{ ...chosen, revision }} runVerb={() => {}} />
        {drive.getState().activeId && <DocumentAccess fileId={open} onGrant={() => {}} />}
      </StoresProvider>,
    ))
  const target = () => driveGrants.getState().targetId
  await show(1)
  expect(target()).toBe(chosen.file_id)
  await act(() => drive.getState().openFile(open))
  await show(1)
  // A colleague changes the other one.
  await show(2)
  // The list behind was drawn with revision 2, yet the target is still the open document.
  expect(target()).toBe(open)
  await act(async () => drive.getState().closeFile())
  await show(2)
  // With the document closed, the target returns to the chosen file without a further change of
  // revision.
  expect(target()).toBe(chosen.file_id)
  await act(async () => root.unmount())
})
