import { expect } from 'vitest'
import type { Page } from 'playwright-core'
import { buildGroupInviteLink } from '../chat-core/invitations/groupInvite.ts'
import { fault, launchAgain, people, signIn, test } from './support/app.ts'
import { message, press, write } from './support/page.ts'

const summary = (page: Page) => page.getByText('Venter på deg:').first()

test('back after a day, somebody sees what they missed', async ({ openApp }) => {
  const [ingrid] = people()
  const { page } = await openApp()
  await signIn(page, ingrid!)
  await page.getByRole('heading', { name: /, Ingrid\.$/ }).waitFor()

  // The request ends with the home screen.
  const requests: string[] = []
  page.on('requestfailed', request => requests.push(new URL(request.url()).pathname))
  const endFault = await fault({ path: '/backend/api/assistant', delay: 10_000, times: 1 })
  await press(page, /^Oppsummer de uleste i/)
  await page.getByRole('img', { name: 'Nuvra oppsummerer' }).waitFor()
  await press(page, /^Tariq Hussain/)
  await expect.poll(() => requests.some(path => path.endsWith('/backend/api/assistant'))).toBe(true)
  await page.reload()
  await endFault()
  await press(page, /^Oppsummer de uleste i/)
  await summary(page).waitFor()

  // What was unread is read by opening it, and can still be summed up.
  await press(page, /^Ruter i dag/)
  const banner = page.getByRole('complementary', { name: 'Uleste meldinger' })
  await banner.getByText('9 uleste meldinger').waitFor()
  await page.getByRole('button', { name: /^Ruter i dag, Fjordfrakt Transport$/ }).waitFor()
  await press(page, 'Oppsummer de uleste meldingene')
  await banner.getByText(/Amund Rud spør/).waitFor()
  await press(page, 'Skjul oppsummeringen')
  expect(await banner.count()).toBe(0)
})

test('a firm comes by its number, and links find whoever signs in later', async ({ openApp }) => {
  const [ingrid] = people()
  const { page } = await openApp()
  await signIn(page, ingrid!)
  await press(page, /konto og innstillinger/)
  await press(page, 'Selskap: Solbakken Bakeri')
  await press(page, 'Opprett nytt firma')
  const field = page.getByRole('textbox', { name: 'Organisasjonsnummer' })
  await field.fill('100 100 10')
  await page.getByText('Ni siffer — mellomrom er greit.').waitFor()
  await field.fill('100 100 109')
  await page.getByText('Fant ingen virksomhet med dette organisasjonsnummeret i Brønnøysundregistrene.').waitFor()
  await field.fill('')
  // As it is copied from a web page.
  await page.keyboard.insertText('  100\u00a0100\u00a0104 ')
  await press(page, 'Opprett Lyngmo Regnskap')
  await page.getByRole('button', { name: 'Generelt — samtaledetaljer' }).waitFor()
  await write(page, 'Første dag!')
  await message(page, 'Første dag!').waitFor()

  const id = await page.evaluate(async account => {
    const headers = { 'x-zelto-account': account }
    const answer = await fetch('zelto://app/env/stage/api/team-chat/conversations?company=lyngmo', { headers })
    const { conversations } = (await answer.json()) as { conversations: { title: string; conversation_id: string }[] }
    return conversations.find(({ title }) => title === 'Generelt')!.conversation_id
  }, `https://stage.zelto.localhost|${ingrid!.email}`)
  const app = await openApp({ link: `vaduzuzev://meldinger?doc=lyngmo:${id}&msg=1` })
  const { page: other } = app
  const invitation = buildGroupInviteLink({
    baseUrl: 'https://stage.zelto.localhost', company: 'lyngmo', conversationId: id, token: 'a'.repeat(43),
  })
  await launchAgain(app, invitation.replace(/^[^#]*/, 'vaduzuzev://invite'))
  const received = other.getByRole('textbox', { name: 'Invitasjonslenke' })
  await expect.poll(() => received.inputValue()).toContain('vaduzuzev://invite')
  await other.keyboard.press('Escape')
  await received.waitFor({ state: 'detached' })
  await signIn(other, ingrid!)
  await message(other, 'Første dag!').waitFor()
})
