/** What a key press in the composer costs beside a thousand conversations, a thousand messages and every chip. */
import type { Page } from 'playwright-core'
import { createWorkspace } from '../workspace-server/workspace.ts'
import type { Measurement } from './measurement.ts'
import { openPage } from './page.ts'

const MANY = 1000
/**
 * Posted before the other messages, so loadAll knows that it has reached the top when this text is
 * there.
 */
const FIRST = 'Den aller første'
/** One line: a field that grows moves the list, and draws what comes into it. */
const BEGUN = 'Hei på dere! '
const TEXT = 'Vi kan ta en prat om dette @in i morgen tidlig.'

export default async function measureComposer(): Promise<Measurement[]> {
  const workspace = createWorkspace({ seed: 'small' })
  const [ingrid, jonas] = workspace.people.map(person => person.email)
  const { conversations, db, messages } = workspace.core
  const company = 'solbakken'
  const group = (title: string) =>
    conversations.create(ingrid!, { company, kind: 'group', title, members: [jonas!] }).id
  // Counting from 1 makes 999 groups, and "Den travle" is the thousandth. The messages below are
  // counted the same way, with FIRST as one of them.
  for (let count = 1; count < MANY; count += 1) group(`Gruppe ${count}`)
  const busy = group('Den travle')
  const actions = ['Jeg baker', 'Oppskrift'].map(label => ({ kind: 'prompt', label, value: label }))
  // The chips need their data before the page is opened: the quick actions belong to the
  // conversation, while the translation is set for each of its members.
  db.run('UPDATE conversations SET appearance = ? WHERE id = ?', JSON.stringify({ quick_actions: actions }), busy)
  db.run("UPDATE members SET translate_send_to = 'pl' WHERE conversation_id = ?", busy)
  messages.post(jonas!, company, busy, { body: FIRST })
  for (let count = 1; count < MANY; count += 1) messages.post(jonas!, company, busy, { body: `Melding ${count}` })

  const page = await openPage(workspace, ingrid!)
  try {
    await page.getByRole('list', { name: 'Samtaler' }).getByRole('button', { name: 'Den travle' }).click()
    await loadAll(page)
    await page.locator('textarea').fill(BEGUN)
    // All three chips have to be there before the first key, or their first drawing would count as
    // drawn while typing.
    for (const name of ['Jeg baker', 'Rydd opp', 'Oversett til Polsk']) await page.getByRole('button', { name }).waitFor()
    const { times, drawn } = await type(page, TEXT)
    // TEXT has 47 letters, so this is the 45th smallest time and the two slowest are left out. A
    // part of 0.25 takes the 12th smallest.
    const slow = share(times, 0.95)
    await recordScreen(page)
    await page.locator('textarea').fill(BEGUN)
    const recorded = await type(page, TEXT)
    // The recording has to be over before the run without it, which both ratios are divided by.
    await page.getByRole('button', { name: 'Avbryt opptaket' }).click()
    await page.locator('textarea').fill(BEGUN)
    // Afterwards, since an engine that has typed for a while is faster than a new one. The quick quarter shows least
    // of what else the machine does.
    const without = await type(page, TEXT)
    const ratio = share(recorded.times, 0.25) / share(without.times, 0.25)
    await visitAll(page)
    await page.locator('textarea').fill(BEGUN)
    const visited = await type(page, TEXT)
    // Uses the same run as the ratio above. With 2.0 ms before and 2.3 ms after the visits the
    // change is 1.15, which reaches the aim.
    const change = share(visited.times, 0.25) / share(without.times, 0.25)
    return [
      {
        what: `typing beside ${MANY} conversations and ${MANY} messages`,
        value: `${slow.toFixed(1)} ms of script a key, 95th percentile`,
        aim: 'under 8 ms',
        reached: slow < 8,
      },
      {
        what: 'drawn beside the composer while typing',
        value: `${drawn} times the list, a message or a chip`,
        aim: '0',
        reached: drawn === 0,
      },
      {
        what: 'typing while the screen is recorded',
        value: `${ratio.toFixed(2)} of the script time without; ${recorded.drawn} times the list, a message or a chip`,
        aim: 'under 1.2, and 0',
        reached: ratio < 1.2 && recorded.drawn === 0,
      },
      {
        what: 'typing after every section was opened once',
        value: `${change.toFixed(2)} of the script time before; ${visited.drawn} times the list, a message or a chip`,
        aim: 'under 1.2, and 0',
        reached: change < 1.2 && visited.drawn === 0,
      },
    ]
  } finally {
    await page.context().browser()?.close()
    workspace.close()
  }
}

/** The value below which this share of the times lies. */
const share = (times: number[], part: number) => times.toSorted((a, b) => a - b)[Math.floor(times.length * part)]!

/** Goes to each place of the rail, and back to the open conversation. */
async function visitAll(page: Page): Promise<void> {
  const places = page.getByRole('tablist', { name: 'Steder' }).getByRole('tab')
  for (const place of await places.all()) {
    await place.click()
    await page.waitForTimeout(500)
  }
  // The first place is the one with the composer. It needs time to come to rest, since the typing
  // that follows counts whatever is drawn.
  await places.first().click()
  await page.locator('textarea').waitFor()
  await page.waitForTimeout(1000)
}

/** This engine has no screen, so a picture that moves stands in for it. */
async function recordScreen(page: Page): Promise<void> {
  await page.evaluate(() => {
    navigator.mediaDevices.getDisplayMedia = async () => {
      const canvas = Object.assign(document.createElement('canvas'), { width: 1600, height: 900 })
      const context = canvas.getContext('2d')!
      // A canvas stream only gets a new picture when the canvas is painted, so it is painted about
      // 15 times a second, the rate that captureStream asks for.
      setInterval(() => {
        context.fillStyle = `hsl(${performance.now() % 360} 50% 50%)`
        context.fillRect(0, 0, 1600, 900)
      }, 66)
      return canvas.captureStream(15)
    }
  })
  await page.getByRole('button', { name: 'Legg ved' }).click()
  await page.getByRole('menuitem', { name: 'Skjermopptak' }).click()
  // Waits for a clock between 0:01 and 0:09, which shows that the recording is running and not
  // just about to begin.
  await page.getByRole('toolbar', { name: 'Skjermopptak pågår' }).getByText(/^0:0[1-9]$/).waitFor()
}

/** Reads up to the first message. */
async function loadAll(page: Page): Promise<void> {
  // The wheel turns what is under the pointer, so the pointer has to be over the messages.
  await page.mouse.move(800, 400)
  const first = page.getByText(FIRST)
  // One turn may not reach the top, as older messages can come in while the list is scrolled. The
  // loop turns again until the first one is in the page.
  while ((await first.count()) === 0) {
    await page.mouse.wheel(0, -50_000)
    await page.waitForTimeout(50)
  }
  // The list comes to rest.
  await page.waitForTimeout(1000)
}

async function type(page: Page, text: string): Promise<{ times: number[]; drawn: number }> {
  // Sets the count back to 0 for each run. It lives on window, where the last line of this
  // function reads it. Each call of the probe counts, whichever component makes it.
  await page.evaluate(() => {
    const counted = Object.assign(window, { drawn: 0 })
    window.__zeltoRenderProbe = () => (counted.drawn += 1)
  })
  await page.locator('textarea').focus()
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Performance.enable')
  // ScriptDuration is the sum of all script time so far, in seconds, so a letter costs the
  // difference between two readings, times 1000. Layout, painting and waiting are not part of it.
  const scriptTime = async () =>
    (await devtools.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'ScriptDuration')!.value * 1000
  const times: number[] = []
  for (const letter of text) {
    const before = await scriptTime()
    // Each letter is sent by itself between two readings. Script that only runs after the second
    // reading falls to the next letter.
    await page.keyboard.type(letter)
    times.push((await scriptTime()) - before)
  }
  return { times, drawn: await page.evaluate(() => (window as unknown as { drawn: number }).drawn) }
}
