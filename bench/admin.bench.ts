/** What is drawn when an administrator closes one of three hundred pages. */
import { createWorkspace } from '../workspace-server/workspace.ts'
import type { Measurement } from './measurement.ts'
import { openPage } from './page.ts'

const PAGES = 300
const CLOSED = '/salg/ordrer'

export default async function measureAdmin(): Promise<Measurement[]> {
  const workspace = createWorkspace()
  const pages = Array.from({ length: PAGES }, (_, index) => ({ href: index ? `/side/${index}` : CLOSED, section: 'alt' }))
  workspace.faults.add({ path: '/pages/catalog', status: 200, body: { pages } })
  const page = await openPage(workspace, workspace.people[0]!.email)
  try {
    await page.getByRole('tab', { name: 'Superadmin' }).click()
    await page.getByRole('button', { name: 'Sidetilgang' }).click()
    await page.getByRole('button', { name: /^Jonas Berg/ }).click()
    const row = (state: string) => page.getByRole('button', { name: `${CLOSED} ${state}` })
    await row('åpen').click()
    await page.evaluate(() => {
      const drawn: string[] = []
      Object.assign(window, { drawn })
      window.__zeltoRenderProbe = component => void drawn.push(component)
    })
    await page.getByRole('button', { name: 'Blokker siden' }).click()
    await row('blokkert').waitFor()
    // The rules are read again after they were saved.
    await page.getByRole('img', { name: 'Lagrer' }).waitFor({ state: 'detached' })
    const drawn = await page.evaluate(() =>
      (window as unknown as { drawn: string[] }).drawn.filter(one => one === 'PageAccessRow').length)
    return [{ what: `rows drawn when one of ${PAGES} pages is closed`, value: String(drawn), aim: '1', reached: drawn === 1 }]
  } finally {
    await page.context().browser()?.close()
    workspace.close()
  }
}
