/*
 * Checks how documents are sent into conversations, how a share dialog's session behaves, and
 * which file links are accepted. The first two tests open rooms for two people in one workspace
 * and reach into its database, so counts show what was stored and not only what the client
 * reports. Faults added to the workspace lose or refuse chosen answers, which forces the sharing
 * code to recover. In the first test the order of steps matters, because later lists and counts
 * build on earlier shares.
 */
import { expect, test } from 'vitest'
import { ENVIRONMENTS, STAGE_ALIAS } from '../../common/settings.ts'
import { getDriveFile } from '../api/drive.ts'
import type { Conversation } from '../api/types.ts'
import { createConversationFilesStore } from '../attachments/conversationFiles.ts'
import { INGRID, JONAS } from '../chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { buildFileLink, parseFileLink } from './links.ts'
import { createShareSession } from './shareSession.ts'
import { shareableConversations, shareFilesToChat, shareResultText, shareToChat } from './sharing.ts'
import { openRoom as openRoomOf } from './testing/room.ts'

const office = withWorkspace()

const openRoom = (email: string, name?: string) => openRoomOf(office, email, name)

test('documents go into a conversation one by one, and a lost answer posts none of them twice', async () => {
  const ingrid = await openRoom(INGRID)
  const files = await Promise.all(['a', 'b', 'c'].map(title => ingrid.add(title)))
  await ingrid.chat.getState().selectCompany('solbakken')
  // A function, because the conversations in the store change during the test; the last part needs
  // the row as it is after a refresh.
  const rows = () => shareableConversations(ingrid.chat.getState().conversations, 'fredags')
  await eventually(() => expect(rows()).toHaveLength(1))
  const [group] = rows() as [Conversation]
  // Counts the rows of all conversations, so the checks compare differences and not totals.
  const posted = () => office.workspace.core.db.all('SELECT * FROM shared_documents').length
  const before = posted()

  // The first document is stored but its answer gets lost, the second is refused, and the third
  // meets no fault.
  office.workspace.faults.add({ path: `${files[0]!.file_id}/share-to-chat`, cut: true, times: 1 })
  office.workspace.faults.add({ path: `${files[1]!.file_id}/share-to-chat`, status: 403, times: 1 })
  const result = await shareFilesToChat(ingrid.client, files, group, 'participants')
  // Documents a and c are sent and two rows are new. Had a been posted again after its lost
  // answer, the difference would be 3.
  expect([result.sent.length, result.ref, posted() - before]).toEqual([2, group.conversation_id, 2])
  expect(shareResultText(result, 3, 'Fredagskake'))
    .toBe('2 av 3 delt i Fredagskake: Du har ikke tilgang til dette i Filer.')

  const jonas = await openRoom(JONAS)
  expect((await getDriveFile(jonas.client, files[0]!.file_id)).permissions).toEqual(['read'])
  await expect(getDriveFile(jonas.client, files[1]!.file_id)).rejects.toMatchObject({ status: 404 })
  const theirs = [await getDriveFile(jonas.client, files[0]!.file_id)]
  // Jonas may only read, so 'participants' is refused before anything is sent. 'existing' gives
  // nobody new access and goes through.
  await expect(shareFilesToChat(jonas.client, theirs, group, 'participants')).rejects.toThrow('ikke gi tilgang')
  expect(await shareToChat(jonas, theirs[0]!.file_id, group, 'existing')).toBe(true)
  // A target without `conversation_id` is taken as a person, so the direct conversation is
  // resolved first.
  const direct = await shareFilesToChat(jonas.client, theirs, { email: INGRID }, 'existing')
  expect(direct.ref).toMatch(/^direct:/)

  const shared = createConversationFilesStore(jonas.chat)
  shared.getState().open(group.conversation_id)
  await eventually(() => expect(shared.getState().loaded).toBe(true))
  const documents = shared.getState().items.filter(item => item.kind === 'drive')
  // Ingrid's a and c, then Jonas's own a: the same document from another sender is a post of its
  // own.
  expect(documents.map(({ available, name }) => [available, name])).toEqual([[true, 'a'], [true, 'c'], [true, 'a']])

  // Nobody can look either. Whoever presses again, with the conversation as it is by then, finds it.
  const sent = posted()
  office.workspace.faults.add({ path: '/share-to-chat', cut: true, times: 1 })
  // Without `times` this fault lasts until the faults are cleared. The share then answers false
  // although its document was stored.
  office.workspace.faults.add({ path: '/messages', method: 'GET', status: 503 })
  const share = () => shareToChat(ingrid, files[1]!.file_id, rows()[0]!, 'existing')
  expect(await share()).toBe(false)
  office.workspace.faults.clear()
  await ingrid.chat.getState().refreshConversations()
  // The refreshed row may already count the lost message as its last one, yet the second press
  // must find it: one new row after two presses.
  expect([await share(), posted() - sent]).toEqual([true, 1])
})

test('a share dialog notices that a right is gone, and answers nothing once it is closed', async () => {
  const [ingrid, jonas] = [await openRoom(INGRID, 'Felles'), await openRoom(JONAS, 'Felles')]
  let isOpen = true
  const session = createShareSession(jonas.chat, { space: jonas.space, fileId: 'leieavtale', isStillCurrent: () => isOpen })
  const access = await session.access()
  expect(access).toMatchObject({ directError: null, inheritedError: null })
  expect(access.direct.map(({ role }) => role)).toEqual(['reader', 'commenter', 'contributor', 'manager'])
  const { url, linkId } = await session.createPublicLink({ days: 7 })
  expect(await session.publicLinkUrl(linkId!)).toBe(url)
  expect(await session.revokePublicLink(linkId!)).toBe(true)

  const spaceGrants = office.workspace.core.db
  // The right goes while the session is open. Creating a link then rejects, whereas `access()`
  // still resolves and carries the refusal in `directError`.
  spaceGrants.run(`UPDATE drive_grants SET role = 'reader' WHERE target = ? AND principal = ?`, ingrid.space.space_id, JONAS)
  await expect(session.createPublicLink()).rejects.toThrow('Du kan åpne siden, men kan ikke endre tilgangen.')
  expect((await session.access()).directError).toBe('Du har ikke tilgang til å se eller endre direkte tilganger.')
  // Asked for while the dialog is open and closed before the answer is awaited, so even a request
  // already under way must reject.
  const late = session.publicLinks()
  isOpen = false
  await expect(late).rejects.toThrow('Åpne deling på nytt.')
})

const stage = ENVIRONMENTS.stage
// The host must be the given stage or its alias, without another port, and a fragment spoils the
// link. An id may hold dashes and underscores, but neither a slash nor 129 characters.
test.each([
  [buildFileLink('leie-avtale_1', stage), 'leie-avtale_1'],
  [buildFileLink('a', STAGE_ALIAS), 'a'],
  [buildFileLink('a', ENVIRONMENTS.prod), null],
  [buildFileLink('a', `${stage}:8443`), null],
  [`${buildFileLink('a', stage)}#b`, null],
  [buildFileLink('a'.repeat(129), stage), null],
  [buildFileLink('a/b', stage), null],
  [buildFileLink('a', stage).replace('filer', 'meldinger'), null],
])('%s opens %s', (link, id) => expect(parseFileLink(link, stage)).toBe(id))
