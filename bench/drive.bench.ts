/** What a folder of ten thousand documents costs: to look through, to choose in, and to search in. */
import type { Page } from 'playwright-core'
import { createWorkspace } from '../workspace-server/workspace.ts'
import type { Measurement } from './measurement.ts'
import { openPage } from './page.ts'
import { emptyPage, framesOfScrolling, summary } from './scrolling.ts'

/**
 * Has to agree with the number of documents in the folder Bildearkiv. The end of loading is
 * recognised by the height that so many rows take.
 */
const FILES = 10_000
const HEIGHT = 860
/** One column, and the file manager with its inspector. */
const [NARROW, WIDE] = [880, 1400]

/**
 * Walks through one folder in a single page, and the steps build on each other: the rows must all
 * be loaded before scrolling is measured, and a document must be chosen before the arrow keys can
 * run through previews.
 */
export default async function measureFiles(): Promise<Measurement[]> {
  const workspace = createWorkspace({ seed: 'full' })
  const page = await openPage(workspace, workspace.people[0]!.email)
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const resize = (width: number) => page.setViewportSize({ width, height: HEIGHT })
  const scroll = async () => {
    await scrollToTop(page)
    return summary(await framesOfScrolling(page))
  }
  try {
    await resize(WIDE)
    await page.getByLabel('Filer', { exact: true }).first().click()
    await press('Felles')
    await press('Åpne mappen Bildearkiv')
    await page.locator('[data-file]').first().waitFor()
    // Sorting comes before loadAll, while there is still little of the list in the page to ask for
    // again.
    const sorting = await countRequests(page, '/files', () => press('Sorter etter navn'))
    const screens = await loadAll(page)
    const list = await scroll()
    const chosen = await chooseOne(page)
    const previews = await previewsAtOnce(page)

    await resize(NARROW)
    const narrow = await scroll()
    await scrollToTop(page)
    const drawn = await countDrawn(page, () => typeInSearch(page, 'kransekake'))
    // Empties the search again, since the tiles measured next are to be those of the whole folder
    // and not of a search result.
    await page.getByRole('textbox', { name: 'Søk i rommet' }).fill('')
    await resize(WIDE)

    await press('Vis som rutenett')
    const tiles = await scroll()
    // Gives the pictures of the tiles in view a second to arrive. The first key cost is the one
    // without fetching, and pictures still on their way would raise it.
    await page.waitForTimeout(1000)
    const [still, busy] = [await keyCost(page), await keyCostWithPictures(page, workspace.faults)]
    const empty = summary(await framesOfScrolling(await emptyPage(page)))

    // Compares shares between 0 and 1 and multiplies by 100 just for the text. If the empty page
    // is late in 2 % of its frames, the folder may be late in 3 %.
    const lateFrames = (what: string, frames: { late: number }) => ({
      what: `late frames while scrolling through ${FILES} documents ${what}`,
      value: `${(frames.late * 100).toFixed(1)} %, of an empty page ${(empty.late * 100).toFixed(1)} %`,
      aim: 'at most 1 % more than of the empty page',
      reached: frames.late <= empty.late + 0.01,
    })
    // Rounds to a tenth for display but compares the exact value. A ratio of 1.24 is therefore
    // shown as 1.2 and still misses an aim of 1.2.
    const atMost = (what: string, value: number, most: number) =>
      ({ what, value: String(Math.round(value * 10) / 10), aim: `at most ${most}`, reached: value <= most })
    return [
      lateFrames('in one column', narrow),
      lateFrames('as a list', list),
      lateFrames('as tiles', tiles),
      atMost('screens full of rows in the page at any time', screens, 3),
      atMost(`rows drawn while typing in the search beside ${FILES} rows, before the answer`, drawn, 0),
      atMost(`rows drawn when one of ${FILES} is chosen`, chosen, 2),
      atMost('requests for another order of the list', sorting, 1),
      atMost('previews under way while arrows run through pictures', previews, 1),
      atMost('script for a key while tiles fetch their pictures, beside one that doesn\'t', busy / still, 1.2),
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
  await page.mouse.move(600, 600)
  // Ends only when the list has reached its full height, 440,000 px for 10,000 rows of 44 px. A
  // list that stops loading earlier keeps it going, as there is no limit on the rounds.
  for (;;) {
    await page.mouse.wheel(0, 100_000)
    await page.waitForTimeout(30)
    // Reads both heights in one call, so that they belong to the same moment: that of the list as
    // a whole and the sum of the rows that really stand in the page.
    const { height, rows } = await list.evaluate(element => ({
      height: element.clientHeight,
      rows: [...element.querySelectorAll('[role=listitem]')].reduce((sum, row) => sum + row.clientHeight, 0),
    }))
    // Keeps the highest value of all rounds. Rows of 2,580 px together make 3 screens of 860 px,
    // just within the aim.
    most = Math.max(most, rows / HEIGHT)
    if (height >= FILES * 44) return most
  }
}

async function scrollToTop(page: Page): Promise<void> {
  await page.mouse.move(600, 600)
  // Goes much further than the list is high, so one turn reaches the top from anywhere.
  await page.mouse.wheel(0, -1e7)
  await page.waitForTimeout(500)
}

/** Faster than the pause after which the list is asked for. */
const typeInSearch = (page: Page, text: string) =>
  page.getByRole('textbox', { name: 'Søk i rommet' }).pressSequentially(text, { delay: 50 })

/** The pointer rests on the row already. */
async function chooseOne(page: Page): Promise<number> {
  // What the row draws because the pointer comes to it happens in this half second, before
  // counting starts. The click then falls on the same point and brings no new hovering.
  await page.mouse.move(620, 600)
  await page.waitForTimeout(500)
  return countDrawn(page, () => page.mouse.click(620, 600))
}

/**
 * Counts what is drawn from just before the action until 50 ms after it. The wait is short on
 * purpose of the search, whose answer would draw the rows anew and is not to be counted.
 */
async function countDrawn(page: Page, act: () => Promise<void>): Promise<number> {
  await page.evaluate(() => {
    // The counter lives on the window, because a function run in the page can't reach variables of
    // this process. Each call sets it to 0 and puts in a new probe.
    const counted = Object.assign(window, { drawn: 0 })
    window.__zeltoRenderProbe = () => (counted.drawn += 1)
  })
  await act()
  await page.waitForTimeout(50)
  return page.evaluate(() => (window as unknown as { drawn: number }).drawn)
}

async function countRequests(page: Page, path: string, act: () => Promise<void>): Promise<number> {
  let count = 0
  // Looks at the path alone, so parameters after the question mark make no difference.
  const note = (request: { url(): string }) => void (count += new URL(request.url()).pathname.endsWith(path) ? 1 : 0)
  page.on('request', note)
  await act()
  // Requests that follow the action a little later belong to it as well. After this the listener
  // is taken off, so that later measurements don't add to the count.
  await page.waitForTimeout(500)
  page.off('request', note)
  return count
}

/** How many documents were being fetched at the same time while somebody held an arrow key. */
async function previewsAtOnce(page: Page): Promise<number> {
  let [now, most] = [0, 0]
  const isContent = (request: { url(): string }) => new URL(request.url()).pathname.endsWith('/content')
  // Adds the new request first and then notes the peak. A second one that starts before the first
  // has ended gives 2, which already misses the aim.
  page.on('request', request => isContent(request) && (most = Math.max(most, (now += 1))))
  const end = (request: { url(): string }) => void (now -= isContent(request) ? 1 : 0)
  page.on('requestfinished', end)
  // A request that is given up ends as failed, not as finished. Without this line it would stay
  // under way for good, and the count would climb with each step.
  page.on('requestfailed', end)
  // A hundred steps of 30 ms, about three seconds, as when a key is held down.
  for (let step = 0; step < 100; step += 1) {
    await page.keyboard.press('ArrowDown')
    await page.waitForTimeout(30)
  }
  // The last one is shown.
  await page.waitForTimeout(1000)
  return most
}

/** Milliseconds of script for a key in the search field: the median. */
async function keyCost(page: Page): Promise<number> {
  // Script time comes from the browser's own tools protocol, which Playwright offers for Chromium
  // only.
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Performance.enable')
  // The metric is a running total in seconds. Multiplied by 1000 it gives milliseconds, and the
  // cost of a key is the difference between two readings.
  const scriptTime = async () =>
    (await devtools.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'ScriptDuration')!.value * 1000
  const field = page.getByRole('textbox', { name: 'Søk i rommet' })
  await field.focus()
  const costs: number[] = []
  for (const letter of 'kransekake med krokan') {
    const before = await scriptTime()
    await page.keyboard.type(letter)
    costs.push((await scriptTime()) - before)
  }
  await field.fill('')
  // The text has 21 letters and spaces, so index 10 is the true middle. One key that happens to
  // meet other work doesn't change it.
  return costs.sort((one, other) => one - other)[Math.floor(costs.length / 2)]!
}

/** The same while every tile in view waits for its picture. */
async function keyCostWithPictures(page: Page, faults: ReturnType<typeof createWorkspace>['faults']): Promise<number> {
  // Holds the pictures back for 200 ms, then the wheel jumps to tiles further down, so that keys
  // are typed while fetches are open. The fault stays in place afterwards, which is why the calm
  // measurement has to come first.
  faults.add({ path: '/thumbnail', delay: 200 })
  await page.mouse.move(600, 600)
  await page.mouse.wheel(0, 200_000)
  return keyCost(page)
}
