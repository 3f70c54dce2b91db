import { expect, test } from 'vitest'
import {
  addFileGrant, deletePublicLink, getPublicLinks, listFileGrants, postPublicLink, removeFileGrant,
} from '../api/drive.ts'
import { INGRID, JONAS } from '../chat/testing/client.ts'
import { withWorkspace } from '../chat/testing/office.ts'
import { createChatCache } from '../storage/chatCache.ts'
import { createArtifactsStore } from './artifactsStore.ts'
import {
  activeLink, createPageSharing, grantModeOf, grantText, mayShare, shareDaysLeft, shareLinkStateText,
} from './sharing.ts'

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
  const { chat, sharing } = await openDialog(INGRID, 'artifact-plan')
  const people = office.workspace.people.slice(2, 5).map(({ email }) => ({ email }))
  const { choose, changeRole, endAccess, giveAccess } = sharing.getState()
  choose({ picked: [people[0]!, { email: 'ingen@solbakken.example' }, people[2]!], role: 'commenter' })
  await giveAccess()
  expect(sharing.getState()).toMatchObject({ error: 'Ingen i Zelto har denne e-postadressen.', status: '' })
  expect(sharing.getState().picked.map(({ email }) => email)).toEqual(['ingen@solbakken.example', people[2]!.email])
  const [grant] = sharing.getState().access!.direct
  expect(grantText(grant!, false)).toBe('Kommentator')

  const { expires_at: end, ...given } = grant!
  const endAt = (time: string | null | undefined) =>
    addFileGrant(chat.getState().client, 'artifact-plan', { ...given, role: 'commenter', expires_at: time })
  await endAt('2020-01-01')
  expect(await changeRole(grant!, 'manager')).toBe(false)
  expect(sharing.getState().error).toBe('Tilgangen er utløpt. Gi kollegaen ny tilgang.')
  await endAt(end)
  expect(await changeRole(grant!, 'manager')).toBe(true)
  expect(sharing.getState().access!.direct).toMatchObject([{ role: 'manager' }])
  await endAccess(grant!)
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
  await renewLink(first!.link_id)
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

test('nobody gives back what a colleague has taken away since it was shown', async () => {
  const { chat, sharing } = await openDialog(INGRID, 'artifact-plan')
  const { client } = chat.getState()
  const { changeRole, choose, endAccess, giveAccess } = sharing.getState()
  choose({ picked: [{ email: JONAS }] })
  await giveAccess()
  const [shown] = sharing.getState().access!.direct
  const path = '/artifact-plan/grants'

  // A read that fails says nothing of colleagues.
  office.workspace.faults.add({ path, method: 'GET', status: 500, times: 1 })
  expect(await changeRole(shown!, 'manager')).toBe(false)
  expect(sharing.getState().error).toBe('Kunne ikke hente direkte tilganger. Prøv igjen.')

  // The same person with a new grant, and with an end that this dialog hasn't seen.
  const giveAnew = async () => {
    await removeFileGrant(client, 'artifact-plan', sharing.getState().access!.direct[0]!.grant_id)
    await addFileGrant(client, 'artifact-plan', {
      principal_type: 'user', email: JONAS, role: 'reader', expires_at: '2099-01-01T00:00:00.000Z',
    })
  }
  await giveAnew()
  expect(await changeRole(shown!, 'commenter')).toBe(true)
  expect(sharing.getState().access!.direct).toMatchObject([{ role: 'commenter', expires_at: '2099-01-01T00:00:00.000Z' }])
  await giveAnew()
  expect(await endAccess(shown!)).toBe(true)
  expect(sharing.getState().access!.direct).toEqual([])

  // Access ends also while the list doesn't come.
  choose({ picked: [{ email: JONAS }] })
  await giveAccess()
  office.workspace.faults.add({ path, method: 'GET', status: 500 })
  await endAccess(sharing.getState().access!.direct[0]!)
  office.workspace.faults.clear()
  expect(await listFileGrants(client, 'artifact-plan')).toEqual([])

  expect(await changeRole(shown!, 'manager')).toBe(false)
  expect(sharing.getState()).toMatchObject({
    error: 'Tilgangen er fjernet i mellomtiden. Rollen er ikke endret.', access: { direct: [] },
  })
})

test('a public link that a colleague has ended stays so, and theirs goes on', async () => {
  const { chat, sharing } = await openDialog(INGRID, 'artifact-design')
  const { client } = chat.getState()
  const { createLink, endLink, loadLinks, renewLink, updateLink } = sharing.getState()
  await loadLinks()
  const shown = activeLink(sharing.getState().links!)!.link_id
  const active = async () => activeLink(await getPublicLinks(client, 'artifact-design'))?.link_id
  const works = [() => renewLink(shown), () => updateLink(shown, { days: 365 })]

  await deletePublicLink(client, 'artifact-design', shown)
  for (const work of works) {
    await work()
    expect(sharing.getState()).toMatchObject({ error: 'Delingen er slått av i mellomtiden.', status: '' })
    expect(await active()).toBeUndefined()
  }

  const { link, url } = await postPublicLink(client, 'artifact-design', { days: 7 })
  for (const work of [...works, createLink, () => endLink(shown)]) {
    await work()
    expect(sharing.getState()).toMatchObject({ error: expect.stringMatching(/delingslenke i mellomtiden/), status: '', address: { url } })
    expect(await active()).toBe(link!.link_id)
  }

  // It can be ended also while its address doesn't come.
  office.workspace.faults.add({ path: '/url', method: 'GET', status: 500 })
  await endLink(link!.link_id)
  expect(await active()).toBeUndefined()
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
