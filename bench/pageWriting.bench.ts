/** What writing, generating and sorting artifact pages costs when there is much of them. */
import type { Page } from 'playwright-core'
import { addFolder } from '../workspace-server/areas/drive/folders.ts'
import { createWorkspace, type Workspace } from '../workspace-server/workspace.ts'
import type { Measurement } from './measurement.ts'
import { openPage } from './page.ts'

const STEPS = 200
const FOLDERS = 1000
const PAGES = 2000
/**
 * One pass of type over this gives 123 times, one for each letter.
 */
const TEXT = 'Vi tar en prat om dette i morgen tidlig. '.repeat(3)

/**
 * The three measurements share one page and one workspace and run one after the other, since the
 * second needs the plan that the first has left.
 */
export default async function measurePageWriting(): Promise<Measurement[]> {
  const workspace = createWorkspace()
  const page = await openPage(workspace, workspace.people[0]!.email)
  try {
    // The probe pushes names into an array that also hangs on window, where drawnSince fetches
    // them.
    await page.evaluate(() => {
      const drawn: string[] = []
      Object.assign(window, { drawn })
      window.__zeltoRenderProbe = name => void drawn.push(name)
    })
    await page.getByLabel('Artifacts', { exact: true }).first().click()
    await page.getByRole('list', { name: 'Artifacts' }).getByRole('button').first().waitFor()
    return [...(await measureKeys(page, workspace)), await measureProposal(page, workspace), await measureFolders(page, workspace)]
  } finally {
    await page.context().browser()?.close()
    workspace.close()
  }
}

/**
 * Takes out the names noted since the last call. splice empties the array in place; a new array on
 * window would leave the probe pushing into the old one.
 */
const drawnSince = (page: Page) => page.evaluate(() => (window as unknown as { drawn: string[] }).drawn.splice(0))

async function measureKeys(page: Page, workspace: Workspace): Promise<Measurement[]> {
  const tasks = Array.from({ length: STEPS }, (_, index) => ({ id: `steg-${index}`, title: `Steg ${index}` }))
  const { pageWriter } = workspace.core
  // Takes the writer's place for one proposal, so that the plan has exactly 200 steps with known
  // titles. The former one is put back as soon as the proposal is there.
  workspace.core.pageWriter = () => ({ document: { title: 'Lang plan', format: 'plan', tasks } })
  await propose(page)
  workspace.core.pageWriter = pageWriter
  await page.getByRole('button', { name: 'Rediger selv' }).click()
  await page.getByLabel(`Detaljer for oppgave ${STEPS}`).waitFor()
  await page.evaluate(() => {
    const bare = Object.assign(document.createElement('textarea'), { id: 'bare' })
    document.querySelector('fieldset')!.prepend(bare)
  })
  const field = page.getByLabel('Detaljer for oppgave 3', { exact: true })
  const times = { field: [] as number[], bare: [] as number[] }
  let drawn = 0
  // In turns, since an engine that has typed for a while is faster than a new one.
  for (let round = 0; round < 4; round += 1) {
    times.bare.push(...(await type(page, '#bare')))
    // Throws away what the bare area caused, so that the next call counts what typing in the field
    // drew.
    await drawnSince(page)
    await field.evaluate(element => (element.id = 'field'))
    times.field.push(...(await type(page, '#field')))
    drawn += (await drawnSince(page)).length
  }
  await page.getByRole('button', { name: 'Avbryt' }).click()
  await page.getByRole('button', { name: 'Forkast' }).click()
  // Four rounds of 123 letters give 492 times for each field, and the quick quarter is the one at
  // index 123 when sorted. A ratio of 1.5 means half as much script again as the bare area needs.
  const ratio = quickQuarter(times.field) / quickQuarter(times.bare)
  return [
    { what: `steps drawn for a key in a plan of ${STEPS}`, value: String(drawn), aim: '0 beside its field', reached: drawn === 0 },
    {
      what: 'script for a key there, beside a bare text area',
      value: `${ratio.toFixed(2)} times`,
      aim: 'at most 2',
      reached: ratio <= 2,
    },
  ]
}

/** It shows least of what else the machine does. */
const quickQuarter = (times: number[]) => times.toSorted((a, b) => a - b)[Math.floor(times.length / 4)]!

/**
 * Types TEXT letter by letter and gives the milliseconds of script for each. ScriptDuration is a
 * running total in seconds, so a letter's cost is the difference of two readings times 1000: from
 * 1.204 to 1.207 is 3 ms.
 */
async function type(page: Page, field: string): Promise<number[]> {
  await page.locator(field).focus()
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Performance.enable')
  const scriptTime = async () =>
    (await devtools.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'ScriptDuration')!.value * 1000
  const times: number[] = []
  for (const letter of TEXT) {
    const before = await scriptTime()
    await page.keyboard.type(letter)
    times.push((await scriptTime()) - before)
  }
  return times
}

async function propose(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Lag med AI' }).click()
  await page.getByLabel('Beskriv siden').fill('En side')
  await page.getByRole('button', { name: 'Lag siden' }).click()
  await page.getByLabel('Be om en endring').waitFor()
}

async function measureProposal(page: Page, workspace: Workspace): Promise<Measurement> {
  let rounds = 0
  workspace.core.pageWriter = () => {
    rounds += 1
    // The number in the heading tells the rounds apart. 13 characters fit 80,659.7 times into 2 **
    // 20, and repeat drops the fraction, so the paragraph has 1,048,567 of them.
    const content = `<main><h1>Runde ${rounds}</h1><p>${'Ferske brød. '.repeat(2 ** 20 / 13)}</p></main>`
    return { document: { title: 'Stor side', format: 'html', content } }
  }
  // The plan is still the newest proposal.
  await page.getByRole('button', { name: 'Lag med AI' }).click()
  await page.evaluate(() => {
    const counted = Object.assign(window, { loads: 0 })
    // load does not bubble, so the listener has to catch it on the way down, in the capture phase.
    document.addEventListener('load', ({ target }) => (counted.loads += target instanceof HTMLIFrameElement ? 1 : 0), true)
  })
  await page.frameLocator('iframe').getByText('Steg 3', { exact: true }).waitFor()
  // Starts from zero once the plan's frame is there, so that its load is not counted among the
  // three rounds.
  await page.evaluate(() => Object.assign(window, { loads: 0 }))
  for (const round of [1, 2, 3]) {
    await page.getByLabel('Be om en endring').fill('Større')
    await page.getByRole('button', { name: 'Be om endringen' }).click()
    await page.frameLocator('iframe').getByRole('heading', { name: `Runde ${round}` }).waitFor()
    // These keys fall while the new page is shown; a frame loaded again because of them would
    // bring the count over 3.
    await page.getByLabel('Be om en endring').pressSequentially('mens den vises')
  }
  const loads = await page.evaluate(() => (window as unknown as { loads: number }).loads)
  await page.getByRole('button', { name: 'Forkast' }).click()
  return { what: 'frame loads for three rounds of 1 MiB', value: String(loads), aim: '3', reached: loads === 3 }
}

async function measureFolders(page: Page, workspace: Workspace): Promise<Measurement> {
  const { core } = workspace
  const { db } = core
  const top = db.get<{ id: string; space_id: string }>(
    `SELECT f.id, f.space_id FROM drive_folders f JOIN drive_spaces s ON s.id = f.space_id WHERE f.name = 'Artifacts' AND s.name = 'Felles'`,
  )!
  const ids: string[] = []
  db.transaction(() => {
    for (let index = 0; index < FOLDERS - 20; index += 1) {
      // Ten folders to a parent, which is made before its children: 0 to 9 lie in the top folder,
      // 10 to 19 in folder 0, 30 to 39 in folder 2. For the first ten the index is -1, which finds
      // nothing, hence top.id.
      ids.push(addFolder(core, top.space_id, ids[Math.floor(index / 10) - 1] ?? top.id, `Mappe ${index}`).id)
    }
    // json_each gives a row for each entry, key being its index and value the folder, so one
    // statement makes 2,000 copies of one page. With 980 folders, the first 40 get three pages and
    // the rest two.
    db.run(
      `INSERT INTO drive_files (id, space_id, place, title, name_key, search, filename, mime_type, tone, byte_size, version_id,
         version_no, created_by, created_at, updated_at)
       SELECT 'copy-' || key, space_id, value, title || ' ' || key, name_key, search, filename, mime_type, tone, byte_size,
         version_id, 1, created_by, created_at, created_at
       FROM json_each(?) JOIN drive_files f ON f.id = 'artifact-plan'`,
      JSON.stringify(Array.from({ length: PAGES }, (_, index) => ids[index % ids.length])),
    )
  })
  await page.getByRole('button', { name: 'Oppdater' }).click()
  // The total stands in the button's name, so it is found only when the list with the new pages
  // has come.
  const room = page.getByRole('button', { name: `Felles · ${PAGES + 6} sider` })
  await room.waitFor()
  await drawnSince(page)
  for (let round = 0; round < 5; round += 1) {
    await room.click()
    // The space and the dot keep Mappe 30 and its like out. With the room, this makes two openings
    // a round and ten in all.
    await page.getByRole('button', { name: /^Mappe 3 ·/ }).click()
    await page.getByRole('button', { name: 'Alle sider' }).click()
  }
  const counted = (await drawnSince(page)).filter(name => name === 'countPages').length
  return {
    what: `counts made anew in ${FOLDERS} folders with ${PAGES} pages, while somebody opens ten of them`,
    value: String(counted),
    aim: '0',
    reached: counted === 0,
  }
}
