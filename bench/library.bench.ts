/** What a library of two thousand pages costs, what a large page does, and whether lists keep up with busy agents. */
import type { Page } from 'playwright-core'
import { createArtifactsStore } from '../chat-core/artifacts/artifactsStore.ts'
import { filterLibraryItems } from '../chat-core/artifacts/browsing.ts'
import type { LibraryItem } from '../chat-core/artifacts/library/walk.ts'
import { LARGEST_PAGE, renderArtifactPage } from '../chat-core/artifacts/page/page.ts'
import { createArtifactNews } from '../chat-core/artifacts/showing.ts'
import { postFolder, postSpace, uploadDriveFile } from '../chat-core/api/drive.ts'
import type { DirectoryMember } from '../chat-core/api/types.ts'
import { signIn } from '../chat-core/chat/testing/client.ts'
import { createChatCache } from '../chat-core/storage/chatCache.ts'
import { rankMembers } from '../chat-core/text/people.ts'
import { createTransport } from '../workspace-server/testing/transport.ts'
import { createWorkspace, type Workspace } from '../workspace-server/workspace.ts'
import type { Measurement } from './measurement.ts'
import { openPage, signInAgain } from './page.ts'

const PAGES = 2000

export default async function measureLibrary(): Promise<Measurement[]> {
  // One after another and not at the same time, since the search is timed in this process and work
  // beside it would lengthen the times.
  return [measureSearch(), ...(await measureSection()), await measureBusyAgents()]
}

/**
 * Times two searches in this process, without a page, and judges one by the other. The yardstick
 * is the search among colleagues, which goes through 5,000 entries where the library has 2,000.
 */
function measureSearch(): Measurement {
  const words = ['Plan', 'Ovner', 'Priser', 'Kurs', 'Butikker', 'Nettbutikk', 'Salg']
  // Holds just the fields given here, hence the cast. A filter that comes to read another field
  // needs it added, or it finds undefined.
  const items = Array.from({ length: PAGES }, (_, index) => ({
    file: { file_id: `${index}`, title: `${words[index % 7]} ${index}`, filename: 'a.html' },
    space: { name: 'Felles' },
    path: [words[index % 5]!],
  }) as unknown as LibraryItem)
  const colleagues = Array.from({ length: 5000 }, (_, index): DirectoryMember => ({
    email: `person.${index}@solbakken.example`,
    name: `${words[index % 7]} Nordmann ${index}`,
    company_slug: 'solbakken',
    company_name: 'Solbakken Bakeri',
  }))
  // Gives the time of the worst key, not of an average one, since a single slow key is what
  // somebody typing notices.
  const slowestKey = (search: (query: string) => unknown) => {
    // Two searches that aren't timed. What is done just once, at the first call, then doesn't
    // count as the cost of a key.
    search('')
    search('x')
    return Math.max(...['plan 12', 'butikk', 'felles'].flatMap(text => Array.from(text, (_, index) => {
      const began = performance.now()
      // Searches for what stands in the field after each key: p, pl, pla and so on. The three
      // texts make 19 timed searches.
      search(text.slice(0, index + 1))
      return performance.now() - began
    })))
  }
  const people = slowestKey(query => rankMembers(colleagues, query))
  const pages = slowestKey(query => filterLibraryItems(items, { query, product: null, pinned: [], archived: false }))
  return {
    what: `a key in the search among ${PAGES} pages, beside one in the search among 5,000 colleagues`,
    value: (pages / people).toFixed(2),
    aim: 'at most 1',
    reached: pages <= people,
  }
}

/**
 * Opens the section twice, the second time after signing in again with slow answers, to see
 * whether the list from the first visit shows without waiting. Two more measurements then go on in
 * the same page.
 */
async function measureSection(): Promise<Measurement[]> {
  const workspace = createWorkspace({ seed: 'full' })
  fillLibrary(workspace)
  const { email } = workspace.people[0]!
  const page = await openPage(workspace, email)
  const openSection = () => page.getByLabel('Artifacts', { exact: true }).first().click()
  const list = page.getByRole('list', { name: 'Artifacts' })
  try {
    await openSection()
    await list.getByRole('button').first().waitFor()
    // The button can be pressed again once loading is over. The first rows alone would not show
    // that the whole list is here.
    await page.getByRole('button', { name: 'Oppdater', disabled: false }).waitFor()
    // The list is written down behind the screen.
    await page.waitForTimeout(1000)
    await signInAgain(page, workspace, email)
    const asked: string[] = []
    page.on('request', request => void asked.push(new URL(request.url()).pathname))
    // Has to come after signing in again, because the counter lives in the page and would not
    // outlast a new document.
    await watchFirstPaint(page)
    // Empties the same array that the listener goes on writing to. What was asked while signing in
    // is dropped, and the requests from opening the section remain.
    asked.length = 0
    // Holds back the list of rooms for two seconds. A section that waited for it would show its
    // heading without pages for many frames, and each of them would count.
    workspace.faults.add({ path: '/api/drive/spaces', delay: 2000 })
    await openSection()
    await list.getByRole('button').first().waitFor()
    // Read as soon as the first page shows, so requests sent after that are not held against it.
    const before = asked.filter(path => path.startsWith('/api/drive/')).length
    const empty = await page.evaluate(() => (window as unknown as { empty: number }).empty)
    // Taken away before the next measurements, which open pages and should not wait for this
    // delay.
    workspace.faults.clear()
    return [
      {
        what: `frames of the section without its list, when ${PAGES} pages were listed the last time`,
        value: String(empty),
        aim: '0',
        reached: empty === 0,
      },
      { what: 'requests for files before that list shows', value: String(before), aim: 'at most 1, sent beside it', reached: before <= 1 },
      ...(await measureLargePage(page, workspace)),
      await measureCasting(page, workspace),
    ]
  } finally {
    await page.context().browser()?.close()
    workspace.close()
  }
}

/** Counts frames in which the section's heading can be seen and no page. */
const watchFirstPaint = (page: Page) => page.evaluate(() => {
  const counted = Object.assign(window, { empty: 0 })
  const look = () => {
    // Without the heading the section isn't on the screen yet, and such frames say nothing about
    // its list.
    const isThere = [...document.querySelectorAll('h1')].some(heading => heading.textContent === 'Artifacts')
    if (isThere && !document.querySelector('[data-artifact]')) counted.empty += 1
    // Asks for the next frame each time, so it goes on for as long as the document lives. The
    // number is therefore read out at a chosen moment.
    requestAnimationFrame(look)
  }
  look()
})

/**
 * Puts a very large page in place of an existing one and counts how often the app reads and loads
 * it while a panel above it opens and closes.
 */
async function measureLargePage(page: Page, workspace: Workspace): Promise<Measurement[]> {
  // The length of a page with next to no content, which is what the surrounding document takes up
  // by itself.
  const frame = renderArtifactPage({ title: 'Stor', format: 'html', content: '<p>' }).length
  // Sizes the content by what is left below the limit. If frame is 10,000, a document that carries
  // its content twice comes to LARGEST_PAGE - 198, just under it.
  const html = renderArtifactPage({ title: 'Stor', format: 'html', content: `<p>${'x'.repeat((LARGEST_PAGE - frame) / 2 - 99)}` })
  // Has to happen before the page is opened below, so that the first load already gets the large
  // document.
  replacePage(workspace, 'artifact-plan', html)
  await page.evaluate(() => {
    const counted = Object.assign(window, { reads: 0, loads: 0 })
    const { parse } = JSON
    JSON.parse = (text, reviver) => {
      // The length tells the large document from all the small things that are parsed along the
      // way. Those are passed on uncounted.
      if (text.length > 1_000_000) counted.reads += 1
      return parse(text, reviver)
    }
    // A load event doesn't bubble up from the frame, so the listener takes part in the capture
    // phase. Without the last argument, loads would stay at 0.
    document.addEventListener('load', ({ target }) => (counted.loads += target instanceof HTMLIFrameElement ? 1 : 0), true)
  })
  await page.getByRole('textbox', { name: 'Søk i artifacts' }).fill('bakeri i molde')
  await page.getByRole('button', { name: 'Åpne Nytt bakeri i Molde' }).first().click()
  await page.frameLocator('iframe').locator('p').waitFor({ timeout: 60_000 })
  // Opens and closes the choice of screens three times, which draws the screen around the page
  // again. If the page were read anew each time, the count would rise beyond 1.
  for (let round = 0; round < 3; round += 1) {
    await page.getByRole('button', { name: 'Vis på TV' }).click()
    await page.getByText('Pauserommet').waitFor()
    await page.keyboard.press('Escape')
  }
  const { reads, loads } = await page.evaluate(() => {
    const counted = window as unknown as { reads: number; loads: number }
    return { reads: counted.reads, loads: counted.loads }
  })
  // Goes back to the list, where the next measurement looks for the search field.
  await page.getByRole('button', { name: 'Tilbake' }).click()
  const once = (what: string, value: number) => ({ what, value: String(value), aim: '1', reached: value === 1 })
  return [
    once('times that the document of a page of 8 MiB is read while its screen is drawn again', reads),
    once('loads of its frame', loads),
  ]
}

/**
 * Scrolls in a page that is shown on a screen and checks two things together: few posts, and a
 * last one that carries the final place. Sending less is no gain if the screen stops short.
 */
async function measureCasting(page: Page, workspace: Workspace): Promise<Measurement> {
  await page.getByRole('textbox', { name: 'Søk i artifacts' }).fill('hjemmefra')
  await page.getByRole('button', { name: 'Åpne Slik jobber vi hjemmefra' }).first().click()
  const body = page.frameLocator('iframe').locator('body')
  await body.getByText('Utstyr').first().waitFor()
  await page.getByRole('button', { name: 'Vis på TV' }).click()
  await page.getByRole('button', { name: 'Vis på Pauserommet' }).click()
  await page.getByRole('button', { name: 'Vises på Pauserommet' }).waitFor()
  await body.getByText('Utstyr').first().waitFor()
  // Posts that belong to the start of showing should be over by now. The listener is added only
  // after this second.
  await page.waitForTimeout(1000)
  let posts = 0
  page.on('request', request => void (posts += request.url().endsWith('/cast/position') ? 1 : 0))
  await page.mouse.move(600, 500)
  const end = Date.now() + 1000
  // Turns the wheel by 12 px about every 10 ms for one second, much more often than the five posts
  // allowed.
  while (Date.now() < end) {
    await page.mouse.wheel(0, 12)
    await page.waitForTimeout(10)
  }
  // Leaves time for a last post that is sent after the scrolling has stopped.
  await page.waitForTimeout(800)
  // The place as a share of the way that can be scrolled: 1,200 px in a page of 4,000 px with a
  // view of 800 px is 1,200 / 3,200, or 0.375.
  const share = await body.evaluate(() => scrollY / (document.documentElement.scrollHeight - innerHeight))
  const shown = workspace.core.db.get<{ position: number }>('SELECT position FROM wall_showings')!.position
  // The share must be above 0, or a page that never moved would agree with a screen at the top. A
  // page too short to scroll gives 0 / 0, which fails the same test. The tolerance is 6.4 px on a
  // way of 3,200 px.
  const isThere = share > 0 && Math.abs(share - shown) < 0.002
  return {
    what: 'posts while somebody scrolls for a second in a page on a screen',
    value: `${posts}, and the screen is ${isThere ? 'where the person is' : `at ${shown}, the person at ${share}`}`,
    aim: 'at most 5, the last with the final place',
    reached: posts <= 5 && isThere,
  }
}

/** Forty rooms with a library each, answers that take 200 ms, and a new page every 500 ms. */
async function measureBusyAgents(): Promise<Measurement> {
  const workspace = createWorkspace()
  const { email } = workspace.people[0]!
  const transport = createTransport(workspace, email)
  // Stays at 0 while the rooms are made and is raised afterwards. The fetch below reads it anew
  // for each request, so the change reaches the client that is already signed in.
  let delay = 0
  const chat = await signIn(workspace, email, {
    async fetch(url, init) {
      await new Promise(done => setTimeout(done, delay))
      return transport(url, init)
    },
  })
  const { client } = chat.getState()
  // Makes the rooms at the same time, and in each one its folder after the room, whose id it
  // needs.
  const rooms = await Promise.all(Array.from({ length: 40 }, async (_, index) => {
    const space = await postSpace(client.forCompany('solbakken'), { name: `Rom ${index}`, kind: 'company' })
    return { space, folder: await postFolder(client, space.space_id, { name: 'Artifacts' }) }
  }))
  const artifacts = createArtifactsStore(chat, { cache: createChatCache(null) })
  const news = createArtifactNews(chat, { artifacts })
  let refreshes = 0
  // Keeps the store's own refresh, and the state gets one that counts and then calls it. Whoever
  // takes refresh from the state after this is counted.
  const { refresh } = artifacts.getState()
  artifacts.setState({
    refresh() {
      refreshes += 1
      return refresh()
    },
  })
  delay = 200

  // Files that are saved but not yet seen in the list, each with the number of refreshes at that
  // moment. It is filled when an upload ends and emptied as the list shows the files.
  const saved = new Map<string, number>()
  let most = 0
  artifacts.subscribe(({ items }) => {
    for (const { file } of items) {
      const before = saved.get(file.file_id)
      // A file saved at 7 refreshes with one of them under way is noted with 6. If it shows when
      // the count is 8, that makes 2, the most that is allowed. Files nobody waits for have no
      // entry and are passed over.
      if (before !== undefined) most = Math.max(most, refreshes - before)
      // Taken out at the first sight, so that later changes of the list don't raise the number for
      // a file that has long been there.
      saved.delete(file.file_id)
    }
  })
  for (let index = 0; index < 20; index += 1) {
    // Takes every second room, 0 to 38, so no two of the 20 pages go to the same library.
    const { space, folder } = rooms[index * 2]!
    const blob = new Blob(['<p>'], { type: 'text/html' })
    // Not awaited, so the next page starts after 500 ms even if this one is still on its way.
    // Saving and refreshing overlap as a result.
    void uploadDriveFile(client, space.space_id, { blob, name: `${index}.html`, type: 'text/html' }, { folderId: folder.folder_id })
      .then(file => {
        // A refresh under way may have passed the room already.
        saved.set(file.file_id, refreshes - Number(artifacts.getState().loading))
        // Told only after the file is noted. In the other order, a refresh could show the file
        // before there was an entry to compare with.
        return news.saved()
      })
    await new Promise(done => setTimeout(done, 500))
  }
  const end = Date.now() + 30_000
  // Waits until all pages have been seen, but 30 seconds at most, so that a page that never shows
  // becomes a result and not a run without end.
  while (saved.size > 0 && Date.now() < end) await new Promise(done => setTimeout(done, 50))
  const left = saved.size
  chat.getState().close()
  workspace.close()
  return {
    what: 'refreshes until a new page shows, while an agent saves one every 500 ms in 40 slow rooms',
    value: left ? `${left} pages never showed` : String(most),
    aim: 'at most 2',
    reached: left === 0 && most <= 2,
  }
}

/** Copies of one page, written at once. */
function fillLibrary({ core: { db } }: Workspace): void {
  // The array is there for its 2,000 positions: json_each gives them as keys 0 to 1999, and joined
  // with the one source row they become copy-0 to copy-1999. The copies share the version of the
  // original, so no bodies have to be written.
  db.run(
    `INSERT INTO drive_files (id, space_id, place, title, name_key, search, filename, mime_type, tone, byte_size, version_id,
       version_no, created_by, created_at, updated_at)
     SELECT 'copy-' || key, space_id, place, title || ' ' || key, name_key, search, filename, mime_type, tone, byte_size,
       version_id, 1, created_by, created_at, created_at
     FROM json_each(?) JOIN drive_files f ON f.id = 'artifact-table'`,
    JSON.stringify(Array.from({ length: PAGES }, () => 0)),
  )
}

/**
 * Stores the new body under a name of its own and points the file's current version to it. The
 * file keeps its id and version, so its entry in the list still leads to it.
 */
function replacePage({ core: { bodies, db } }: Workspace, fileId: string, html: string): void {
  bodies.put('large-page', Buffer.from(html))
  db.run(
    `UPDATE drive_versions SET body = 'large-page', byte_size = ?1 WHERE id = (SELECT version_id FROM drive_files WHERE id = ?2)`,
    html.length,
    fileId,
  )
  // The size stands in the row of the file as well as in that of its version, and both have to
  // tell the same.
  db.run('UPDATE drive_files SET byte_size = ? WHERE id = ?', html.length, fileId)
}
