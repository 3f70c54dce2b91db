import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { expect } from 'vitest'
import { ENVIRONMENTS } from '../common/settings.ts'
import { people, test, type Person } from './support/app.ts'

/** A page of somebody's own browser, on a meeting of the workspace. */
async function openMeeting(workspace: string, code: string): Promise<Page> {
  const { port } = JSON.parse(readFileSync(join(workspace, 'server.json'), 'utf8')) as { port: number }
  const browser = await chromium.launch({
    executablePath: process.env['ZELTO_ENGINE'] ?? '/usr/bin/chromium',
    args: [
      `--host-resolver-rules=MAP *.zelto.localhost:443 127.0.0.1:${port}`,
      '--ignore-certificate-errors',
      '--use-fake-device-for-media-stream',
      '--use-fake-ui-for-media-stream',
    ],
  })
  const page = await browser.newPage({ permissions: ['camera', 'microphone'] })
  page.setDefaultTimeout(60_000)
  await page.goto(`${ENVIRONMENTS.stage}/mote/${code}`)
  return page
}

const post = (page: Page, path: string, body: object) =>
  page.evaluate(async ([to, text]) => (await fetch(to, { method: 'POST', body: text })).json(), [
    path,
    JSON.stringify(body),
  ] as const)

async function signIn(page: Page, { email, password }: Person) {
  await page.evaluate(
    async fields => {
      const { csrfToken } = await (await fetch('/api/auth/csrf')).json()
      const body = new URLSearchParams({ ...fields, csrfToken, callbackUrl: '/' })
      await fetch('/api/auth/callback/password', { method: 'POST', body })
    },
    { email, password },
  )
  await page.reload()
}

/** Everybody is seen, and moves. */
const seesMoving = (page: Page, count: number) =>
  page.waitForFunction(
    wanted => [...document.querySelectorAll('video')].filter(video => video.currentTime > 0.5).length === wanted,
    count,
  )

test('a guest is let in, sees and hears the host, and finds back after leaving', async ({ workspace }) => {
  const jonas = people()[1]!
  const room = '/api/mote/rooms/morgen01'
  const [host, guest] = await Promise.all([openMeeting(workspace, 'morgen01'), openMeeting(workspace, 'morgen01')])
  try {
    await guest.getByLabel('Navnet ditt').fill('Vilde')
    await guest.getByRole('button', { name: 'Be om å bli med' }).click()
    await guest.getByText('Verten slipper deg inn').waitFor()

    await signIn(host, jonas)
    await host.getByRole('button', { name: 'Bli med som Jonas Berg' }).click()
    const { lobby } = await host.evaluate(async path => (await fetch(`${path}?company=solbakken`)).json(), room)
    await post(host, `${room}/guests/${lobby[0].guest_id}?company=solbakken`, { decision: 'admit' })
    await Promise.all([seesMoving(guest, 2), seesMoving(host, 2)])
    expect(await guest.locator('audio').count()).toBe(1)

    await guest.getByRole('button', { name: 'Forlat' }).click()
    await seesMoving(host, 1)
    await guest.getByRole('button', { name: 'Bli med igjen' }).click()
    await seesMoving(host, 2)
    await post(host, `${room}/end?company=solbakken`, {})
    await guest.getByText('Møtet er avsluttet.').waitFor()
  } finally {
    await Promise.all([host, guest].map(page => page.context().browser()!.close()))
  }
})
