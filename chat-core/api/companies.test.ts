/*
 * The first test takes one firm through its whole course on a workspace in memory, and its steps
 * depend on each other: the look-up finds it free, the creation takes it, and only then can a
 * second creation be refused. Closing the workspace at the end shows that a malformed number is
 * stopped before any request. The two tables below need no server and check the texts for errors
 * and the grouping of digits.
 */
import { expect, test } from 'vitest'
import { INGRID, sessionOf } from '../chat/testing/client.ts'
import { createTransport } from '../../workspace-server/testing/transport.ts'
import { createWorkspace } from '../../workspace-server/workspace.ts'
import { ApiClient, ZeltoHttpError } from './client.ts'
import {
  companyExistsConflict, createWorkspaceCompany, formatOrgNumber, lookupOrganisation, workspaceCreateErrorText,
} from './companies.ts'

test('a firm is found by its number, comes to the workspace once, and says no to the second try', async () => {
  const workspace = createWorkspace()
  const client = new ApiClient(createTransport(workspace, INGRID))
  client.setSession(sessionOf(INGRID))
  // Turns a rejection into a value to inspect. Work that succeeds against expectation gives null.
  const failure = (work: Promise<unknown>) => work.then(() => null, (error: unknown) => error)

  // The non-breaking space counts as a blank too, so this is sent as 100100103.
  expect(await lookupOrganisation(client, ' 100 100\u00a0103')).toMatchObject({ name: 'Havgløtt Fisk', exists: false })
  expect(await createWorkspaceCompany(client, '100100103')).toMatchObject({ company_slug: 'havglott' })
  expect(await lookupOrganisation(client, '100100103')).toMatchObject({ exists: true, member: true })
  const conflict = await failure(createWorkspaceCompany(client, '100100103'))
  expect(companyExistsConflict(conflict)).toEqual({ company_slug: 'havglott', member: true })

  // The register has no such firm. That is a 404, so it is no conflict and gets its text from the
  // status table.
  const unknown = await failure(lookupOrganisation(client, '100100109'))
  expect(companyExistsConflict(unknown)).toBeNull()
  expect(workspaceCreateErrorText(unknown)).toMatch(/^Fant ingen virksomhet/)
  workspace.close()
  // Nothing is sent without nine digits: the workspace would not answer any more.
  expect(workspaceCreateErrorText(await failure(lookupOrganisation(client, '12345678x')))).toMatch(/ni siffer/)
})

// The rows follow the order of choice: a text for the status, then the transient case, then the
// server's own words, and last the fallback.
test.each([
  [new ZeltoHttpError(403, 'Forbidden'), 'Kontoen din kan ikke opprette firma. Logg inn med en vanlig Zelto-konto.'],
  [new ZeltoHttpError(0, 'fetch failed'), 'Zelto svarer ikke akkurat nå. Prøv igjen om litt.'],
  [new ZeltoHttpError(422, '', { error: 'Firmaet er slettet.' }), 'Firmaet er slettet.'],
  [undefined, 'Kunne ikke fullføre. Prøv igjen.'],
])('%s is told as "%s"', (error, text) => expect(workspaceCreateErrorText(error)).toBe(text))

// A space is put only where a digit follows, so none trails the last group. Four digits are no
// organisation number and merely lose their blanks.
test.each([['123456789', '123 456 789'], [' 12 34 ', '1234'], ['', '']])('"%s" is shown as "%s"', (text, shown) =>
  expect(formatOrgNumber(text)).toBe(shown))
