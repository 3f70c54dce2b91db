// @vitest-environment happy-dom
import type { ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { Headers, Request, Response } from 'undici'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createStore } from 'zustand/vanilla'
import { getDriveFile, listComments, postComment } from '../../chat-core/api/drive.ts'
import { INGRID, JONAS } from '../../chat-core/chat/testing/client.ts'
import { eventually, withWorkspace } from '../../chat-core/chat/testing/office.ts'
import type { DriveFile } from '../../chat-core/api/driveRecords.ts'
import { createDriveCommentsStore } from '../../chat-core/drive/comments.ts'
import { createDriveGrantsStore, createSpaceGrantsStore } from '../../chat-core/drive/grants.ts'
import { createDriveMenu } from '../../chat-core/drive/menu.ts'
import { createDriveSelectionStore } from '../../chat-core/drive/selection.ts'
import { createDriveSortStore } from '../../chat-core/drive/sorting.ts'
import { openRoom } from '../../chat-core/drive/testing/room.ts'
import { createDriveWorkspaceStore } from '../../chat-core/drive/workspace.ts'
import { createShellStore } from '../../chat-core/shell/shell.ts'
import { HostProvider } from '../host.tsx'
import { StoresProvider, type Stores } from '../stores.tsx'
import { FilesScreen } from './FilesScreen.tsx'
import { CommentsTab } from './workspace/CommentsTab.tsx'
import { RenameField } from './workspace/RenameField.tsx'
import { WorkspaceOverlays } from './workspace/WorkspaceOverlays.tsx'

const office = withWorkspace()
/** Whatever the last answer leads to has happened. */
const settled = () => new Promise(done => setTimeout(done))
/**
 * Set by openFiles, so that afterEach can unmount whatever the test drew last.
 */
let root: Root
beforeEach(() => {
  // Those of the page's stand-in send no cookies.
  for (const [name, real] of Object.entries({ Headers, Request, Response })) vi.stubGlobal(name, real)
})
afterEach(() => {
  root.unmount()
  vi.unstubAllGlobals()
})

/**
 * Builds the stores around one opened room and gives the tests a page to draw on, with helpers
 * that type and press as a person would. The stores are returned too, so a test can check what
 * lies behind the page.
 */
async function openFiles() {
  const room = await openRoom(office, INGRID)
  const { chat, drive, driveSupport, driveUserNames, driveViews, notices } = room
  // Made beforehand, because the workspace store and the components must share the same selection.
  const driveSelection = createDriveSelectionStore()
  const stores = {
    chat, drive, driveSelection, driveSupport, driveUserNames, driveViews, notices,
    meetings: createStore(() => ({ active: null, pending: null })),
    driveComments: createDriveCommentsStore(chat, { drive, driveSupport, driveViews, notices }),
    driveGrants: createDriveGrantsStore(chat, { driveUserNames }),
    driveMenu: createDriveMenu(),
    driveSort: createDriveSortStore(),
    driveSpaceGrants: createSpaceGrantsStore(chat, { driveUserNames }),
    driveWorkspace: createDriveWorkspaceStore(chat, { drive, driveSelection, driveViews }),
    shell: createShellStore(chat),
  }
  // Attached to the document, since an element outside it can't take the focus. The helpers search
  // within this page, so what an earlier test left in the body isn't found.
  const page = document.body.appendChild(document.createElement('div'))
  root = createRoot(page)
  // Draws into the same root each time, so a second call replaces or updates the first screen.
  // flushSync has the page ready when it returns.
  const show = (screen: ReactNode) =>
    flushSync(() => root.render(
      <HostProvider host={{ openLink: async () => {} }}>
        <StoresProvider stores={stores as Partial<Stores> as Stores}>{screen}</StoresProvider>
      </HostProvider>,
    ))
  // Null when neither a dialog with an input nor a group with a textarea is there, which is how
  // the tests see that a field has closed.
  const field = () => page.querySelector<HTMLInputElement | HTMLTextAreaElement>('[role=dialog] input, [role=group] textarea')
  function type(text: string) {
    const into = field()!
    // React keeps track of the value set on the element itself and would take the event for no
    // change. The setter of the prototype goes past that, so onChange is called.
    Object.getOwnPropertyDescriptor(Object.getPrototypeOf(into), 'value')!.set!.call(into, text)
    flushSync(() => into.dispatchEvent(new Event('input', { bubbles: true })))
  }
  // The label must equal the button's text or its aria-label in full. A button that isn't there
  // throws, which lets eventually try again until it appears.
  const press = (label: string) =>
    flushSync(() => [...page.querySelectorAll('button')]
      .find(button => [button.textContent, button.getAttribute('aria-label')].includes(label))!.click())
  return { ...room, field, press, show, stores, type }
}

test('a late answer closes what waited for it, and not where somebody writes by then', async () => {
  const { client, field, press, show, stores, type, wire } = await openFiles()
  const { driveComments, driveGrants, driveWorkspace } = stores
  const [lease, hours] = [await getDriveFile(client, 'leieavtale'), await getDriveFile(client, 'apningstider')]
  const give = (file: DriveFile) => flushSync(() => driveWorkspace.getState().show({ kind: 'grant', file }))
  show(<WorkspaceOverlays runVerb={() => {}} />)
  give(lease)
  // Waits for the grants of the first document, so that the held answer below belongs to the new
  // grant and not to this load.
  await eventually(() => expect(driveGrants.getState()).toMatchObject({ targetId: lease.file_id, loading: false }))
  type(JONAS)
  // The answer waits until given() is called. By then the first dialog has been cancelled and
  // another one, for the second document, has text in it.
  const given = await wire.hold('/grants', async () => press('Gi tilgang'))
  press('Avbryt')
  give(hours)
  type('mar')
  await given()
  await eventually(() => expect(driveGrants.getState().busy).toBe(false))
  // Gives a late close or a late emptying of the field its chance to happen; without the wait the
  // check could pass too early.
  await settled()
  expect(field()?.value).toBe('mar')

  // She has written one before.
  await postComment(client, lease.file_id, 'Dyrt')
  const first = (await listComments(client, lease.file_id)).comments.find(one => one.mine)!
  show(<CommentsTab file={lease} />)
  await eventually(() => press('Endre kommentaren'))
  type('Finere')
  // The same course with a comment: while "Finere" is on its way, the field is opened again and
  // "Dyrere" is written.
  const saved = await wire.hold(first.comment_id, async () => press('Lagre'))
  press('Endre kommentaren')
  type('Dyrere')
  await saved()
  // The first text did get saved, so the field below stays open despite a success and not for want
  // of an answer.
  await eventually(() => expect(driveComments.getState().comments.map(one => one.body)).toContain('Finere'))
  await settled()
  expect(field()?.value).toBe('Dyrere')
})

test('a changed comment can\'t be called back while it is saved, and comes back when that fails behind another document', async () => {
  const { client, field, notices, press, show, type, wire } = await openFiles()
  const [lease, hours] = [await getDriveFile(client, 'leieavtale'), await getDriveFile(client, 'apningstider')]
  const { comment_id: id } = (await listComments(client, lease.file_id)).comments.find(one => one.mine)!
  show(<CommentsTab file={lease} />)
  await eventually(() => press('Endre kommentaren'))
  type('Dyrere enn i fjor')
  // Added before the press, so that the saving fails when its answer is let go.
  office.workspace.faults.add({ path: `/comments/${id}`, status: 503 })
  const answer = await wire.hold(id, async () => press('Lagre'))
  press('Avbryt')
  // Cancelling had no effect: the text is on its way and the field still shows it.
  expect(field()?.value).toBe('Dyrere enn i fjor')

  // The comment's own document is out of sight when the failure arrives, so a notice has to tell
  // of it.
  show(<CommentsTab file={hours} />)
  await answer()
  const told = () => notices.getState().notices.map(({ text }) => text)
  await eventually(() => expect(told()).toEqual([expect.stringContaining('Kunne ikke endre kommentaren')]))
  show(<CommentsTab file={lease} />)
  await eventually(() => expect(field()?.value).toBe('Dyrere enn i fjor'))
  // The notice has gone once the text is back in its field, where the person can see it.
  expect(told()).toEqual([])
  type('Mye dyrere enn i fjor')
  // Leaving and coming back without saving keeps the newer text as well.
  show(<CommentsTab file={hours} />)
  show(<CommentsTab file={lease} />)
  await eventually(() => expect(field()?.value).toBe('Mye dyrere enn i fjor'))
  press('Avbryt')
  // Now that nothing is being saved, cancelling does close the field.
  expect(field()).toBeNull()
})

test('a name that somebody else gives meanwhile stays when a field is left in which nothing was written', async () => {
  const { field, show, stores, type } = await openFiles()
  const rename = vi.fn(async () => {})
  // Replaces the store's action, so that calls are counted and nothing is sent.
  stores.driveWorkspace.setState({ rename })
  const row = { kind: 'file', id: 'leieavtale' } as const
  // The dialog role is there for field(), which looks for an input inside one.
  const draw = (name: string) => show(<div role="dialog"><RenameField row={row} name={name} /></div>)
  const leave = () => flushSync(() => field()!.blur())
  stores.driveSelection.getState().startRename(row)
  draw('Leie')
  // The new name arrives while the field is open. Leaving it untouched must not write "Leie" back
  // over "Leieavtale 2027".
  draw('Leieavtale 2027')
  leave()
  expect(stores.driveSelection.getState().renaming).toBeNull()
  expect(rename).not.toHaveBeenCalled()
  stores.driveSelection.getState().startRename(row)
  type('Leie av lager')
  // An element without the focus fires no blur event, so it has to be focused before it is left.
  field()!.focus()
  leave()
  // The row is passed on with the text, giving kind "file", id "leieavtale" and text "Leie av
  // lager".
  expect(rename).toHaveBeenCalledWith({ ...row, text: 'Leie av lager' })
})

test('what is typed about a room goes with it, and gives nobody access to the next one', async () => {
  // Set before the first drawing, as FilesScreen chooses its layout by the width of the window.
  vi.stubGlobal('innerWidth', 600)
  const { drive, field, press, show, space, type } = await openFiles()
  show(<FilesScreen />)
  press('Rominnstillinger')
  type(JONAS)
  const other = drive.getState().spaces.find(one => one.space_id !== space.space_id)!
  // FilesScreen compares the room with the one it remembers while rendering and closes the dialog
  // when they differ, so the typed address is gone with it.
  flushSync(() => drive.getState().selectSpace(other.space_id))
  expect(field()).toBeNull()
})

test('what was not uploaded is told to whoever is in a meeting, until they see it in Files', async () => {
  vi.stubGlobal('innerWidth', 600)
  const { drive, notices, show, stores } = await openFiles()
  const { meetings } = stores
  const isTold = () => notices.getState().notices.length > 0
  const fail = async () => {
    // Meant for one request, so each call of fail brings its own refusal.
    office.workspace.faults.add({ path: '/files', method: 'POST', status: 413, times: 1 })
    await drive.getState().uploadFiles([{ blob: new Blob(['plan']), name: 'plan.pdf', type: 'application/pdf' }])
  }
  show(<FilesScreen />)
  await fail()
  // Files is on screen and nobody is in a meeting, so the failure counts as seen where it
  // happened.
  expect(isTold()).toBe(false)
  // A pending meeting is enough, it need not be active. The cast is needed because the store was
  // created with null and its type allows nothing else.
  flushSync(() => meetings.setState({ pending: { roomId: 'frokost' } as never }))
  await fail()
  expect(isTold()).toBe(true)
  flushSync(() => meetings.setState({ pending: null }))
  // Files was on screen all along; the end of the meeting alone makes the notice count as read.
  expect(isTold()).toBe(false)
})
