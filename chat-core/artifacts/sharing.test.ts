import { expect, test } from 'vitest'
import { INGRID, JONAS } from '../chat/testing/client.ts'
import { withWorkspace } from '../chat/testing/office.ts'
import { createChatCache } from '../storage/chatCache.ts'
import { createArtifactsStore } from './artifactsStore.ts'
import { createPageSharing, grantModeOf, grantText, mayShare, shareDaysLeft, shareLinkStateText } from './sharing.ts'

const office = withWorkspace()

async function openDialog(email: string, fileId: string) {
  const chat = await office.signIn(email)
  const artifacts = createArtifactsStore(chat, { cache: createChatCache(null) })
  await artifacts.getState().openShared(fileId)
  const sharing = createPageSharing(chat, artifacts.getState().active!)
  const end = sharing.getState().begin()
  await expect.poll(() => sharing.getState().busy).toBe(false)
  return { chat, end, sharing }
}

test('of several colleagues, those who got no access stay picked', async () => {
  const { sharing } = await openDialog(INGRID, 'artifact-plan')
  const people = office.workspace.people.slice(2, 5).map(({ email }) => ({ email }))
  const { choose, changeRole, endAccess, giveAccess } = sharing.getState()
  choose({ picked: [people[0]!, { email: 'ingen@solbakken.example' }, people[2]!], role: 'commenter' })
  await giveAccess()
  expect(sharing.getState()).toMatchObject({ error: 'Ingen i Zelto har denne e-postadressen.', status: '' })
  expect(sharing.getState().picked.map(({ email }) => email)).toEqual(['ingen@solbakken.example', people[2]!.email])
  const [grant] = sharing.getState().access!.direct
  expect(grantText(grant!, false)).toBe('Kommentator')

  expect(await changeRole({ ...grant!, expires_at: '2020-01-01' }, 'manager')).toBe(false)
  expect(sharing.getState().error).toBe('Tilgangen er utløpt. Gi kollegaen ny tilgang.')
  expect(await changeRole(grant!, 'manager')).toBe(true)
  expect(sharing.getState().access!.direct).toMatchObject([{ role: 'manager' }])
  await endAccess(grant!.grant_id)
  expect(sharing.getState().access!.direct).toEqual([])
})

test('a right that is chosen while others get access is for the next ones', async () => {
  const { sharing } = await openDialog(INGRID, 'artifact-plan')
  const picked = office.workspace.people.slice(2, 5).map(({ email }) => ({ email }))
  const { choose, giveAccess } = sharing.getState()
  choose({ picked, role: 'reader' })
  const given = giveAccess()
  choose({ role: 'manager' })
  await given
  expect(sharing.getState().access!.direct.map(({ role }) => role)).toEqual(['reader', 'reader', 'reader'])
})

test('a public link is made, changed, renewed and turned off', async () => {
  const { end, sharing } = await openDialog(INGRID, 'artifact-design')
  const { createLink, endLink, loadLinks, renewLink, updateLink } = sharing.getState()
  await loadLinks()
  const [first] = sharing.getState().links!
  const open = async () => {
    const { url } = sharing.getState().address!
    const page = await office.workspace.fetch(new Request(url!))
    const frame = /<iframe src="([^"]+)/.exec(await page.text())?.[1]
    return frame ? (await office.workspace.fetch(new Request(frame))).headers.get('content-security-policy') : page.status
  }
  expect(await open()).toMatch(/^sandbox/)

  await updateLink(first!.link_id, { followsLatest: false })
  expect(sharing.getState()).toMatchObject({ status: 'Lagret — lenken er den samme.', links: [{ follows_latest: false }] })
  const before = sharing.getState().address!.url
  await renewLink(sharing.getState().links![0]!)
  const renewed = sharing.getState().links!.find(({ status }) => status === 'active')!
  expect(renewed).toMatchObject({ follows_latest: false })
  expect(sharing.getState().address!.url).not.toBe(before)
  expect((await office.workspace.fetch(new Request(before!))).status).toBe(410)

  const { url } = sharing.getState().address!
  await endLink(renewed.link_id)
  expect((await office.workspace.fetch(new Request(url!))).status).toBe(410)
  expect(sharing.getState().links!.map(shareLinkStateText)).toEqual([expect.stringMatching(/^Slått av \d/), expect.stringMatching(/^Slått av \d/)])

  // The link is there although its answer was lost.
  office.workspace.faults.add({ path: '/public-link', method: 'POST', cut: true, times: 1 })
  await createLink()
  expect(sharing.getState()).toMatchObject({ error: 'Fikk ikke svar fra Zelto. Prøv igjen.' })
  expect(await open()).toMatch(/^sandbox/)
  end()
  await createLink()
  expect(sharing.getState().links).toHaveLength(3)
})

test('whoever may only read sends the page with the access that people have', async () => {
  const { chat, sharing } = await openDialog(office.workspace.people.find(({ email }) => email.startsWith('emil'))!.email, 'artifact-design')
  expect([mayShare(sharing.getState()), grantModeOf(sharing.getState())]).toEqual([false, 'existing'])
  expect(sharing.getState().access!.directError).toBe('Du har ikke tilgang til å se eller endre direkte tilganger.')
  sharing.getState().choose({ recipient: { email: JONAS } })
  await sharing.getState().send()
  expect(sharing.getState()).toMatchObject({ status: 'Artifacten er sendt i samtalen.', recipient: null })
  expect(chat.getState().session).not.toBeNull()
})

test.each([
  ['2026-06-02T12:00:00Z', 2],
  ['ukjent', 90],
  ['2028-06-01', 365],
  ['2026-01-01', 1],
])('a link that ends %s is renewed for %d days', (expires_at, days) => {
  expect(shareDaysLeft({ expires_at }, Date.parse('2026-06-01T00:00:00Z'))).toBe(days)
})
