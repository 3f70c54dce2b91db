/*
 * One test drives failureTeller with a bare session object and a real notice store. The `getState`
 * it passes in reads the `session` variable anew at each call, so assigning that variable is
 * enough to change accounts between the start of a try and its failure.
 */
import { expect, test } from 'vitest'
import type { Session } from '../api/types.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { failureTeller } from './failureTeller.ts'

/**
 * Each call makes a new object, so coming back to Ingrid works because accounts are compared by
 * `accountId`, not by session identity.
 */
const sessionOf = (me: string) => ({ baseUrl: 'https://zelto.example', me }) as Session

test('a failure reaches whoever is in its account by then, in place of the last one about the same thing', () => {
  const notices = createNoticeStore()
  let session: Session | null = sessionOf('ingrid@example.no')
  const begin = (place: string) => failureTeller({ getState: () => ({ session }) }, notices, place)
  const told = () => notices.getState().notices.map(({ text }) => text)

  const [tellOfTask, tellOfPost] = [begin('task'), begin('post')]
  session = sessionOf('jonas@example.no')
  tellOfTask('Oppgaven', 'Kunne ikke lagre.')
  expect(told()).toEqual([])
  session = sessionOf('ingrid@example.no')
  tellOfTask('Oppgaven', 'Kunne ikke lagre.')
  tellOfPost('Innlegget', 'Kunne ikke slette.')
  expect(told()).toEqual(['Oppgaven: Kunne ikke lagre.', 'Innlegget: Kunne ikke slette.'])

  begin('task')
  expect(told()).toEqual(['Innlegget: Kunne ikke slette.'])
  session = null
  tellOfPost('Innlegget', 'Kunne ikke slette igjen.')
  expect(told()).toEqual(['Innlegget: Kunne ikke slette.'])
})
