/** What a folder of ten thousand documents costs: to look through, and to search in. */
import type { Page } from 'playwright-core'
import { createWorkspace } from '../workspace-server/workspace.ts'
import type { Measurement } from './measurement.ts'
import { openPage } from './page.ts'
import { emptyPage, framesOfScrolling, summary } from './scrolling.ts'

const FILES = 10_000
/** One column; wider windows show the file manager. */
const NARROW = { width: 880, height: 780 }

export default async function measureFiles(): Promise<Measurement[]> {
  const workspace = createWorkspace({ seed: 'full' })
  const page = await openPage(workspace, workspace.people[0]!.email)
  try {
    await page.setViewportSize(NARROW)
    await page.getByLabel('Filer', { exact: true }).first().click()
    await page.getByRole('button', { name: 'Felles', exact: true }).click()
    await page.getByRole('button', { name: 'Åpne mappen Bildearkiv' }).click()
    const most = await loadAll(page)
    await scrollToTop(page)
    const list = summary(await framesOfScrolling(page))
    await scrollToTop(page)
    const typing = await typeInSearch(page)
    const empty = summary(await framesOfScrolling(await emptyPage(page)))
    return [
      {
        what: `late frames while scrolling through ${FILES} documents`,
        value: `${(list.late * 100).toFixed(1)} %, of an empty page ${(empty.late * 100).toFixed(1)} %`,
        aim: 'at most 1 % more than of the empty page',
        reached: list.late <= empty.late + 0.01,
      },
      {
        what: 'rows in the page at any time',
        value: `${most.toFixed(1)} screens`,
        aim: 'at most 3 screens',
        reached: most <= 3,
      },
      {
        what: `rows drawn while typing in the search beside ${FILES} rows, before the answer`,
        value: `${typing.drawn}, and ${typing.long} long tasks`,
        aim: '0 and 0',
        reached: typing.drawn === 0 && typing.long === 0,
      },
    ]
  } finally {
    await page.context().browser()?.close()
    workspace.close()
  }
}

/** Scrolls until every page of the folder is here. Answers how many screens full of rows stood in the page at most. */
async function loadAll(page: Page): Promise<number> {
  const list = page.getByRole('list', { name: 'Mapper og filer' })
  let most = 0
  await page.mouse.move(400, 600)
  for (;;) {
    await page.mouse.wheel(0, 100_000)
    await page.waitForTimeout(30)
    const { height, rows } = await list.evaluate(element => ({
      height: element.clientHeight,
      rows: [...element.querySelectorAll('[role=listitem]')].reduce((sum, row) => sum + row.clientHeight, 0),
    }))
    most = Math.max(most, rows / NARROW.height)
    if (height >= FILES * 60) return most
  }
}

async function scrollToTop(page: Page): Promise<void> {
  await page.mouse.wheel(0, -1e7)
  await page.waitForTimeout(500)
}

/** Types faster than the pause after which the list is asked for. A task that is long costs a frame. */
async function typeInSearch(page: Page): Promise<{ drawn: number; long: number }> {
  await page.evaluate(() => {
    const counted = Object.assign(window, { typing: { drawn: 0, long: 0 } }).typing
    window.__zeltoRenderProbe = () => (counted.drawn += 1)
    new PerformanceObserver(list => (counted.long += list.getEntries().length)).observe({ type: 'longtask' })
  })
  await page.getByRole('textbox', { name: 'Søk i rommet' }).pressSequentially('kransekake', { delay: 50 })
  return page.evaluate(() => (window as unknown as { typing: { drawn: number; long: number } }).typing)
}
