/** What people see and do in every section, by the names that the screen gives. */
import type { FileChooser, Locator, Page, Route } from 'playwright-core'
import { expect, vi } from 'vitest'

export const conversations = (page: Page) => page.getByRole('list', { name: 'Samtaler' })

/** A conversation in the list. Its name goes on with the company and what else the row shows. */
export const row = (page: Page, title: string) =>
  conversations(page).getByRole('button', { name: new RegExp(`^${title}`) }).first()

/** Dialogs have fields for longer texts too. */
export const composer = (page: Page) => page.locator('textarea:not([role=dialog] textarea)')

export const message = (page: Page, text: string | RegExp) => page.getByRole('article').filter({ hasText: text })

export const search = (page: Page) =>
  page.getByRole('textbox', { name: 'Søk i samtaler, meldinger og kollegaer' })

/** Presses the first button of that name, on the page or in a part of it. */
export const press = (place: Page | Locator, name: string | RegExp) =>
  place.getByRole('button', { name }).first().click()

/** Double-clicks so slowly that what the first click brings is there before the second one. */
export async function clickTwice(control: Locator, brought: Locator): Promise<void> {
  const { mouse } = control.page()
  await control.click()
  await brought.waitFor()
  await mouse.down({ clickCount: 2 })
  await mouse.up({ clickCount: 2 })
}

/**
 * Presses a button that shows beside a message while the pointer rests on it. Something may come in between, such as a
 * notification in the corner; then the pointer goes there again.
 */
export const pressBeside = (shown: Locator, name: string) =>
  vi.waitFor(async () => {
    await shown.hover({ timeout: 5000 })
    await shown.getByRole('button', { name }).click({ timeout: 5000 })
  }, 60_000)

/** Waits until what the page tells stays the same for a while. A busy page answers late, and so is waited for longer. */
export async function untilStill(read: () => Promise<unknown>): Promise<void> {
  let last = await read()
  for (let same = 0; same < 5;) {
    await new Promise(done => setTimeout(done, 80))
    const now = await read()
    same = now === last ? same + 1 : 0
    last = now
  }
}

/**
 * Holds back what the page asks for at an address, until that is let go. No machine is too slow for what has to come
 * first.
 */
export async function holdBack(page: Page, address: RegExp) {
  const held: Route[] = []
  await page.route(address, route => void held.push(route))
  return {
    held,
    async letGo() {
      await expect.poll(() => held.length).toBeGreaterThan(0)
      for (const route of held) await route.continue()
      await page.unroute(address)
    },
  }
}

/** Opens a conversation from the list, and waits until it is there. */
export async function openConversation(page: Page, title: string): Promise<void> {
  const wanted = row(page, title)
  await conversations(page).getByRole('button').first().hover()
  // After a start the rows have no names yet, and another conversation of the same name may lie further down.
  await conversations(page).getByRole('button', { name: /^Samtale(,|$)/ }).first().waitFor({ state: 'detached' })
  // Only the rows near the view are in the page: from the top, it is looked for further down.
  for (let step = 0; step < 200 && (await wanted.count()) === 0; step += 1) {
    await page.mouse.wheel(0, step % 10 === 0 ? -100_000 : 500)
    await page.waitForTimeout(50)
  }
  await wanted.click()
  await page.getByRole('button', { name: `${title} — samtaledetaljer` }).waitFor()
}

/** Writes in the open conversation. The message shows at once, and arrives a little later. */
export async function write(page: Page, text: string): Promise<void> {
  await composer(page).fill(text)
  await composer(page).press('Enter')
}

/** Answers a file chooser as a person does. The driver's own way copies the files, and leaves out where they lie. */
export async function chooseOnDisk(chooser: FileChooser, files: string[]): Promise<void> {
  const page = chooser.page()
  // Where the engine finds it too.
  await chooser.element().evaluate((input: HTMLElement) => {
    input.id = 'chosen'
    document.body.append(input)
  })
  const session = await page.context().newCDPSession(page)
  const { root } = await session.send('DOM.getDocument')
  const { nodeId } = await session.send('DOM.querySelector', { nodeId: root.nodeId, selector: '#chosen' })
  await session.send('DOM.setFileInputFiles', { files, nodeId })
  await page.evaluate(() => document.getElementById('chosen')?.remove())
}
