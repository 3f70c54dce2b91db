/** What long company news cost: to react in, to write beside, to open and to scroll through. */
import type { Page } from 'playwright-core'
import { FORWARDED_LOCATION } from '../common/bridge.ts'
import { createPosts } from '../workspace-server/areas/feed/posts.ts'
import { photo } from '../workspace-server/sample/files.ts'
import { createTransport } from '../workspace-server/testing/transport.ts'
import { createWorkspace, type Workspace } from '../workspace-server/workspace.ts'
import type { Measurement } from './measurement.ts'
import { openPage } from './page.ts'
import { emptyPage, framesOfScrolling, overlongFrames } from './scrolling.ts'

/**
 * Also the condition on which the loop that loads more posts ends, so the company must really have
 * this many.
 */
const POSTS = 500
const PICTURES_EACH = 4
/** Posts that stand in the page after the first load, of two companies. */
const FIRST_LOAD = 40

/**
 * Takes its measurements in one page, in an order that matters: addresses are counted while just
 * the first posts are there, drawing once all 500 are loaded, and scrolling last, when the
 * pictures have passed through once.
 */
export default async function measureFeed(): Promise<Measurement[]> {
  const workspace = createWorkspace()
  fill(workspace, 'solbakken', POSTS)
  // The second company gets 20 posts, so that its newest stand among those of the first within the
  // 40 of the first load.
  fill(workspace, 'fjordfrakt', FIRST_LOAD / 2)
  const page = await openPage(workspace, workspace.people[0]!.email)
  const press = (name: string) => page.getByRole('button', { name, exact: true }).first().click()
  try {
    await page.setViewportSize({ width: 1400, height: 860 })
    // Has to be in place before the tab is opened, or the first requests for pictures would go
    // past the counter.
    const asked = await tellAddresses(page, workspace)
    await page.getByRole('tab', { name: /^Zuriruruz/ }).click()
    // Waits for the fortieth post to be attached, not visible, since it lies far below the view.
    await page.getByRole('article').nth(FIRST_LOAD - 1).waitFor({ state: 'attached' })
    await page.waitForTimeout(1500)
    // Near pictures and requests are read right after each other, before anything scrolls. Later
    // scrolling brings more pictures near and asks for more addresses.
    const near = await picturesNear(page)
    const addresses = asked()

    while ((await page.getByRole('article').count()) < POSTS) {
      // Notes the number before the press. As places are counted from 0, the article at that place
      // is the first of the new ones, and its arrival shows that the press has worked.
      const count = await page.getByRole('article').count()
      await press('Vis flere innlegg')
      await page.getByRole('article').nth(count).waitFor({ state: 'attached' })
    }
    await page.mouse.move(700, 500)
    await page.mouse.wheel(0, -1e7)
    await page.waitForTimeout(1000)
    // Opens the choice of reactions before counting starts, so that only the reaction itself is
    // measured.
    await press('Reager')
    const reacted = await countDrawn(page, () => press('Reager med 👍'))
    await press('Skriv en kommentar')
    const field = page.getByPlaceholder('Skriv en kommentar')
    // Types one key after another, so a list that drew its posts again for each letter would show
    // up here with many times the number of letters.
    const commented = await countDrawn(page, () => field.pressSequentially('Så fint!'))
    await press('Tilbake')
    await press('Nytt innlegg')
    const written = await countDrawn(page, () =>
      page.getByRole('textbox', { name: 'Innlegget' }).pressSequentially('Nytt på bakeriet'))
    await press('Tilbake')
    // The first time every picture passes through this process, which costs the page more than it draws.
    await framesOfScrolling(page)
    // The round before ended further down the list. Going back to the top lets the measured one
    // cover the same way.
    await page.mouse.wheel(0, -1e7)
    await page.waitForTimeout(500)
    const late = await overlongFrames(page)
    const empty = await overlongFrames(await emptyPage(page))

    // Demands the exact number. For the reaction this means that 0 fails as well as 2: the post
    // that was reacted to has to be drawn.
    const exactly = (what: string, value: number, aim: number) =>
      ({ what, value: String(value), aim: String(aim), reached: value === aim })
    return [
      exactly(`posts drawn for a reaction in a list of ${POSTS}`, reacted, 1),
      exactly('posts drawn while typing a comment and a new post', commented + written, 0),
      {
        what: `addresses asked for when ${FIRST_LOAD} posts of ${PICTURES_EACH} pictures open`,
        value: `${addresses}, with ${near} pictures near the view`,
        aim: 'no more than are near',
        reached: addresses > 0 && addresses <= near,
      },
      {
        what: `frames in a thousand that the page makes late, scrolling through ${POSTS} posts whose pictures are here`,
        value: `${late.toFixed(0)}, on an empty page ${empty.toFixed(0)}`,
        aim: 'at most 10 more than on the empty page',
        reached: late <= empty + 10,
      },
    ]
  } finally {
    await page.context().browser()?.close()
    workspace.close()
  }
}

function fill({ core, people }: Workspace, company: string, count: number): void {
  const posts = createPosts(core)
  // Looks for somebody who belongs to this company and no other, so the post has one clear sender.
  // If there is no such person, reading the address throws and the run ends here.
  const author = people.find(person => person.companies[0] === company && person.companies.length === 1)!.email
  const { name, contentType, bytes } = photo('kake.png', 0.4, 240)
  // All posts share the bytes of one picture, drawn once, which keeps filling fast. Each post
  // still gets four attachments.
  const files = Array.from({ length: PICTURES_EACH }, () => ({ name, contentType, bytes, alt: 'En kake' }))
  core.db.transaction(() => {
    // Clears what the workspace already holds for the company, so that the list has exactly the
    // number asked for.
    core.db.run('DELETE FROM feed_posts WHERE company = ?', company)
    for (let index = 0; index < count; index += 1) {
      const body = `Innlegg ${index}\n\n- Fersk **surdeig**\n- Nye kaker i butikken`
      // Each post is an hour older than the one before. Post 0 is from now and post 499 from 499
      // hours ago, which gives the list a definite order and lets the posts of both companies mix.
      const at = core.clock.iso(core.clock.now() - index * 3_600_000)
      posts.write(company, author, { body, tags: ['Kaker'], options: [], files }, { at })
    }
  })
}

/** Answers for files as the desktop does, and counts how many were asked for. */
async function tellAddresses(page: Page, workspace: Workspace): Promise<() => number> {
  const transport = createTransport(workspace, workspace.people[0]!.email)
  let count = 0
  // Stands between the page and the server for attachments only. It asks the workspace itself and
  // hands the address on in a header with status 200, so the page gets no redirect to follow.
  await page.route('**/api/company-feed/attachments/**', async route => {
    count += 1
    const answer = await transport(route.request().url())
    await route.fulfill({ status: 200, headers: { [FORWARDED_LOCATION]: answer.headers.get('location')! } })
  })
  // Returns a function, not the number, because the count goes on growing after this call.
  return () => count
}

/** Pictures less than a screen away. */
const picturesNear = (page: Page) =>
  page.evaluate(() =>
    [...document.querySelectorAll('article [aria-description="Åpne bildet"]')].filter(picture => {
      const { top, bottom } = picture.getBoundingClientRect()
      // In a view 860 px high, a picture counts if it ends below -860 and begins above 1,720: the
      // view itself and one screen on either side.
      return bottom > -innerHeight && top < 2 * innerHeight
    }).length)

async function countDrawn(page: Page, act: () => Promise<void>): Promise<number> {
  await page.evaluate(() => {
    const counted = Object.assign(window, { drawn: 0 })
    // Other components report to the same probe, so the name decides. Without it, the text field
    // that is typed in would count too.
    window.__zeltoRenderProbe = component => (counted.drawn += component === 'PostCard' ? 1 : 0)
  })
  await act()
  // Half a second takes in what is drawn after the action, such as when the answer to a reaction
  // arrives.
  await page.waitForTimeout(500)
  return page.evaluate(() => (window as unknown as { drawn: number }).drawn)
}
