import { expect, test } from 'vitest'
import { ENVIRONMENTS, GROUP_INVITE_PAGE } from '../../common/settings.ts'
import { parseRef } from '../api/refs.ts'
import { INGRID } from '../chat/testing/client.ts'
import { withWorkspace } from '../chat/testing/office.ts'
import { buildGroupInviteLink, changeInvite, conversationInvite, parseGroupInviteLink, previewOrJoinInvite } from './groupInvite.ts'

const office = withWorkspace()
const invite = { baseUrl: ENVIRONMENTS.stage, company: 'solbakken', conversationId: 'abc', token: 'x'.repeat(43) }
const link = buildGroupInviteLink(invite)
const fields = link.slice(link.indexOf('#'))

test('an invitation is the same wherever it is shared', () => {
  for (const place of [` ${ENVIRONMENTS.prod}/chat/invite`, 'vaduzuzev://invite', 'vaduzuzev://invite/', GROUP_INVITE_PAGE]) {
    expect(parseGroupInviteLink(`${place}${fields}\n`)).toEqual(invite)
  }
})

const INCOMPLETE = 'Invitasjonslenken er ugyldig. Be om en ny lenke.'
const FOREIGN = 'Dette er ikke en Zelto-gruppeinvitasjon.'
test.each([
  ['half a link', 'zelto/chat/invite', 'Lim inn hele invitasjonslenken.'],
  ['a link that was cut short', link.slice(0, -1), INCOMPLETE],
  ['a foreign server in the fields', link.replace('localhost&', 'example&'), INCOMPLETE],
  ['a server with a slash', link.replace('&company', '%2F&company'), INCOMPLETE],
  ['a foreign page', `https://x.no/chat/invite${fields}`, FOREIGN],
  ['a query', link.replace('#', '?a=1#'), FOREIGN],
  ['a name in front of the host', link.replace('https://', 'https://zelto@'), FOREIGN],
])('%s is refused', (_, text, reason) => expect(() => parseGroupInviteLink(text)).toThrow(reason))

test('whoever gets the link joins the group, until it is revoked', async () => {
  const ingrid = await office.signIn(INGRID)
  const ref = ingrid.getState().conversations.find(row => row.title === 'Fredagskake')!.conversation_id
  const status = await conversationInvite(ingrid.getState().client, ref, 'create', 30)
  expect(status).toMatchObject({ active: true, allow_guests: false })
  const { company, id: conversationId } = parseRef(ref)
  const made = parseGroupInviteLink(
    buildGroupInviteLink({ baseUrl: ENVIRONMENTS.stage, company, conversationId, token: status.token! }),
  )

  const piotr = await office.signIn('piotr.nowak@solbakken.example')
  const { client } = piotr.getState()
  await expect(previewOrJoinInvite(client, made, ENVIRONMENTS.dev, true)).rejects.toThrow('Logg inn på samme miljø')
  expect(await previewOrJoinInvite(client, made, ENVIRONMENTS.stage))
    .toMatchObject({ title: 'Fredagskake', already_member: false })
  await previewOrJoinInvite(client, made, ENVIRONMENTS.stage, true)
  await piotr.getState().openConversation(ref)
  expect(piotr.getState().activeId).toBe(ref)

  await conversationInvite(ingrid.getState().client, ref, 'revoke')
  await expect(previewOrJoinInvite(client, made, ENVIRONMENTS.stage)).rejects.toMatchObject({ status: 404 })
})

test('a link that others have got since is left alone, and after a lost answer its state is read again', async () => {
  const { client, conversations } = (await office.signIn(INGRID)).getState()
  const ref = conversations.find(row => row.title === 'Fredagskake')!.conversation_id
  const seen = await conversationInvite(client, ref, 'status')
  const change = (kind: 'create' | 'revoke', known = seen, days = 7) =>
    changeInvite(client, ref, kind, { seen: known, days, allowGuests: false })
  const { invite: first, outcome } = await change('create')
  expect([outcome, seen.active]).toEqual(['done', false])
  for (const kind of ['create', 'revoke'] as const) {
    expect(await change(kind)).toEqual({ outcome: 'outdated', invite: { ...first, token: undefined } })
  }

  const loseAnswer = (method: string) => office.workspace.faults.add({ path: '/invite', method, cut: true, times: 1 })
  loseAnswer('POST')
  const second = await change('create', first, 30)
  expect(second).toMatchObject({ outcome: 'lost', invite: { active: true } })
  expect(second.invite.expires_at).not.toBe(first.expires_at)
  loseAnswer('DELETE')
  expect(await change('revoke', second.invite)).toMatchObject({ outcome: 'done', invite: { active: false } })
  office.workspace.faults.add({ path: '/invite', method: 'POST', status: 503, times: 1 })
  await expect(change('create')).rejects.toMatchObject({ status: 503 })
})
