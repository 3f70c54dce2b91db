import { expect, test } from 'vitest'
import { createWire, INGRID } from '../chat/testing/client.ts'
import { withWorkspace } from '../chat/testing/office.ts'
import {
  buildPhonebookSnapshot,
  phonebookEntries,
  phonebookInviteText,
  phonebookNumber,
  type PhonebookContact,
} from './matching.ts'
import { createPhonebookStore, type PhonebookReader } from './phonebook.ts'

const office = withWorkspace()

test.each([
  ['+47 911-22 333', '+4791122333'],
  ['0046 70 123 45 67', '+46701234567'],
  ['911 22 333', '91122333'],
  ['1881', ''],
])('the number %s is compared as "%s"', (text, number) => expect(phonebookNumber(text)).toBe(number))

test('a number is sent once for each contact, and a person is listed once', () => {
  const contacts = [
    { id: '1', name: 'Ola jobb', phones: ['1881', '911 22 333', '91122333'] },
    { id: '2', name: 'Ola privat', phones: ['+4799999999'] },
    { id: '3', name: 'Åse', phones: ['22222222'] },
    { id: '4', name: 'Anne', phones: ['33333333'] },
  ]
  expect(phonebookEntries(contacts).map(entry => entry.client_id)).toEqual(['1:1', '2:0', '3:0', '4:0'])
  const ola = { client_id: '', email: 'ola@x.no', display_name: 'Ola Moe' }
  const found = { matched: new Map([['1:1', ola], ['2:0', ola]]), importers: new Map([['3:0', 1]]), unreadable: [] }
  const first = buildPhonebookSnapshot(contacts, found, { syncedAt: 'a' })
  expect(first.onZelto).toMatchObject([{ id: '1', name: 'Ola jobb', email: 'ola@x.no', isNew: false }])
  expect(first.invitable.map(({ name }) => name)).toEqual(['Åse', 'Anne'])
  const later = buildPhonebookSnapshot(contacts, found, { syncedAt: 'b', previous: { ...first, onZelto: [] } })
  expect(later.onZelto[0]!.isNew).toBe(true)
})

test('a phone finds colleagues, asks again only after a change, and can take everything back', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const { client } = chat.getState()
  const desktop = createPhonebookStore(chat)
  await desktop.getState().loadMatched(client)
  expect(desktop.getState().snapshot!.onZelto.length).toBeGreaterThan(0)

  const jonas = office.workspace.people[1]!
  let contacts: PhonebookContact[] = [{ id: 'j', name: 'Jonas', phones: [jonas.phone] }]
  let kept = 'ødelagt'
  const reader: PhonebookReader = {
    permissionState: async () => 'granted',
    requestPermission: async () => 'granted',
    readPhoneBook: async () => contacts,
    deviceRegion: () => 'no',
    load: async () => kept,
    save: async text => void (kept = text),
  }
  const phone = createPhonebookStore(chat)
  await phone.getState().attach(reader)
  await phone.getState().allow(client)
  expect(phone.getState()).toMatchObject({
    snapshot: { onZelto: [{ name: 'Jonas', email: jonas.email }], invitable: [] },
    syncing: false,
    error: null,
  })
  const sent = wire.count('/phonebook/sync')
  await phone.getState().sync(client)
  expect(wire.count('/phonebook/sync')).toBe(sent)
  contacts = [...contacts, { id: 'k', name: 'Kari', phones: ['911 22 333'] }]
  await Promise.all([phone.getState().sync(client), phone.getState().sync(client)])
  expect(wire.count('/phonebook/sync')).toBe(sent * 2)
  expect(phone.getState().snapshot!.invitable).toMatchObject([{ name: 'Kari' }])

  office.workspace.faults.add({ path: '/phonebook', status: 429, body: { code: 'too_many_requests' } })
  await phone.getState().sync(client, { force: true })
  expect(phone.getState()).toMatchObject({ error: 'For mange forsøk. Vent et minutt.', syncing: false })
  await expect(phone.getState().forget(client)).rejects.toMatchObject({ status: 429 })
  expect(phone.getState().snapshot).not.toBeNull()
  office.workspace.faults.clear()
  await phone.getState().forget(client)
  expect([phone.getState().snapshot, kept]).toEqual([null, ''])
})

test('an invitation tells how many are here already', () => {
  expect(phonebookInviteText('zelto.no', 3))
    .toBe('Hei! Jeg bruker Zelto Chat til jobbprat, og 3 av kontaktene dine er her allerede. Bli med: zelto.no')
  expect(phonebookInviteText('zelto.no', 0)).toBe('Hei! Jeg bruker Zelto Chat til jobbprat. Bli med: zelto.no')
})
