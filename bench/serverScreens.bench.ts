/** A page of 500 nodes that a company's server describes, beside a conversation: from the press until a window is full. */
import type { Page } from 'playwright-core'
import { createWorkspace } from '../workspace-server/workspace.ts'
import type { Measurement } from './measurement.ts'
import { openPage } from './page.ts'

const ROUNDS = 9

export default async function measureServerScreens(): Promise<Measurement[]> {
  const workspace = createWorkspace({ seed: 'full' })
  // Requests under this path are answered with the big page, so that the measurement needs no
  // server of a company.
  workspace.faults.add({ path: '/api/chat-app/screens/', status: 200, body: { title: 'Stor side', body: bigPage() } })
  const page = await openPage(workspace, workspace.people[0]!.email)
  try {
    const tab = '[role=tab][aria-label="Dagens produksjon"]'
    const conversation = '[role=list][aria-label="Samtaler"] button:has-text("Drift")'
    await page.locator(tab).waitFor()
    const times = { screen: [] as number[], conversation: [] as number[] }
    for (let round = 0; round < ROUNDS; round += 1) {
      times.screen.push(await timeOf(page, tab, 'Dag 7'))
      await page.locator('[role=tab][aria-label="Alle meldinger"]').click()
      // Another conversation is opened in between. If Drift still stood there, its text would be
      // found before the press had done anything.
      await page.locator('[role=list][aria-label="Samtaler"]').getByText('Marte Lien').first().click()
      await page.getByRole('button', { name: 'Marte Lien — samtaledetaljer' }).waitFor()
      times.conversation.push(await timeOf(page, conversation, 'Her er den nye leieavtalen.'))
    }
    const [screen, thread] = [median(times.screen), median(times.conversation)]
    return [{
      what: 'a page of 500 nodes on the screen, beside a conversation',
      value: `${(screen / thread).toFixed(2)} times (${screen.toFixed(0)} and ${thread.toFixed(0)} ms)`,
      aim: 'at most 1.2 times',
      reached: screen <= thread * 1.2,
    }]
  } finally {
    await page.context().browser()?.close()
    workspace.close()
  }
}

/** Every kind of node that draws something, with its data inside. */
function bigPage(): object[] {
  const rows = Array.from({ length: 14 }, (_, index) => ({ label: `Dag ${index}`, value: 10 + index, title: `Rad ${index}` }))
  const kinds = [
    { type: 'stat-card', props: { label: 'Brød', value: 12_345.5 } },
    { type: 'summary-chart', props: { title: 'Uka', path: 'rows' } },
    { type: 'summary-table', props: { path: 'rows', columns: [{ key: 'label' }, { key: 'value' }] } },
    { type: 'bar-list', props: { path: 'rows' } },
    { type: 'markdown', props: { text: 'Noen **ord** om dagen.' } },
  ]
  // 498 here, the last markdown and the page around them make 500. Five kinds in turn give 100
  // each of the first three and 99 of the other two.
  const children = Array.from({ length: 498 }, (_, index) => kinds[index % kinds.length]!)
  // The rows lie once on the page node, and the children name them by their path.
  return [{ type: 'page', props: { data: { rows } }, children: [...children, { type: 'markdown', props: { text: 'Siste node' } }] }]
}

/** Milliseconds from a press until a text has been painted. */
async function timeOf(page: Page, pressed: string, text: string): Promise<number> {
  // The element is found before the clock starts, and the clock runs inside the page, so neither
  // the search nor the way between the processes is counted.
  const element = await page.locator(pressed).first().elementHandle()
  return page.evaluate(
    ([target, wanted]) => new Promise<number>(resolve => {
      const began = performance.now()
      const look = () => {
        const main = document.querySelector('main')
        // Text that is in the document need not be painted yet: a frame callback runs before the
        // painting, and the timeout set in it fires after.
        if (main?.textContent.includes(wanted)) requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - began)))
        else requestAnimationFrame(look)
      }
      ;(target as HTMLElement).click()
      requestAnimationFrame(look)
    }),
    [element, text] as const,
  )
}

/**
 * Of nine values the fifth, so that a few slow rounds change little.
 */
const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!
