/** How soon a long answer of the assistant is on the screen, and what is drawn for it. */
import type { Page } from 'playwright-core'
import { createWorkspace } from '../workspace-server/workspace.ts'
import type { Measurement } from './measurement.ts'
import { openPage } from './page.ts'

const PIECES = 2000
/**
 * The last piece carries this word and the others read like "brød 0007", so finding it on the
 * screen means that the whole answer has been drawn.
 */
const END = 'slutten'

export default async function measureAssistant(): Promise<Measurement[]> {
  const workspace = createWorkspace({ seed: 'small' })
  const page = await openPage(workspace, workspace.people[0]!.email)
  try {
    await page.getByRole('tab', { name: 'Nuvra' }).click()
    await page.getByRole('button', { name: /^Hva solgte best/ }).click()
    await page.getByRole('article', { name: 'Nuvra' }).waitFor()
    // The question is only filled in here. askAndWatch presses the button itself, so that its
    // clock starts right before the press.
    await page.locator('textarea:not([readonly])').fill('Gi meg et langt svar')
    // This has to come before both measurements: readOnly and askAndWatch then get answers with
    // the same pieces on the same schedule, and their times can be divided by each other.
    await streamInPage(page)
    const bare = await page.evaluate(readOnly)
    const { drawn, frames, took } = await page.evaluate(askAndWatch, END)
    const ratio = took / bare
    return [
      {
        what: `an answer of ${PIECES} pieces on the screen`,
        value: `${ratio.toFixed(2)} times as late as a reader that draws nothing has it`,
        aim: '1.1',
        reached: ratio <= 1.1,
      },
      {
        what: 'messages drawn for it',
        value: `${drawn} in ${frames} frames`,
        aim: 'one a frame',
        // The question and the empty answer come before the first piece.
        reached: drawn <= frames + 3,
      },
    ]
  } finally {
    await page.context().browser()?.close()
    workspace.close()
  }
}

/** The answer comes as from a network: by the clock, whether or not the page has time for it. */
const streamInPage = (page: Page) =>
  page.evaluate(([pieces, end]) => {
    const encoder = new TextEncoder()
    const piece = (index: number) => {
      // Piece 26 reads "brød 0026 " and ends in a space, while piece 25 ends in a line break, as
      // does each index that 25 divides, 0 included.
      const text = index === pieces - 1 ? end : `brød ${String(index).padStart(4, '0')}${index % 25 ? ' ' : '\n'}`
      return encoder.encode(`${JSON.stringify({ event: 'token', text })}\n`)
    }
    const answer = () => {
      const started = performance.now()
      let sent = 0
      return new Response(new ReadableStream({
        async pull(controller) {
          // Piece n is due n milliseconds after the start, so 2000 pieces take about two seconds.
          // The wait ends when the next one is due, and the loop below then sends all that are:
          // with 3 sent and 10.4 ms gone, pieces 3 to 10 go out together. A busy page thus gets
          // larger batches, not a later end.
          while (performance.now() - started < sent) await new Promise(done => setTimeout(done))
          for (; sent < pieces && sent <= performance.now() - started; sent += 1) controller.enqueue(piece(sent))
          if (sent === pieces) controller.close()
        },
      }))
    }
    // Taken before window.fetch is replaced, since the replacement passes other requests on to it
    // and would otherwise call itself.
    const { fetch } = window
    window.fetch = (url, init) =>
      init?.method === 'POST' && String(url).endsWith('/backend/api/assistant') ? Promise.resolve(answer()) : fetch(url, init)
  }, [PIECES, END] as const)

/**
 * Runs inside the page and throws the bytes away, which gives the least time the stream can take.
 * The method has to be POST, or the replaced fetch would pass the request on.
 */
async function readOnly(): Promise<number> {
  const started = performance.now()
  const reader = (await fetch('/backend/api/assistant', { method: 'POST' })).body!.getReader()
  while (!(await reader.read()).done);
  return performance.now() - started
}

async function askAndWatch(end: string) {
  let drawn = 0
  let frames = 0
  window.__zeltoRenderProbe = component => {
    if (component === 'AssistantMessageBubble') drawn += 1
  }
  const started = performance.now()
  document.querySelector<HTMLElement>('[aria-label="Samtale med Nuvra"] button[aria-label="Send"]')!.click()
  for (;;) {
    // One look a frame, so the time is rounded up to the frame in which the end is found. Nothing
    // else ends the loop.
    await new Promise(done => requestAnimationFrame(done))
    frames += 1
    const last = [...document.querySelectorAll('[aria-label="Samtale med Nuvra"] article')].at(-1)
    if (last?.textContent.includes(end)) return { drawn, frames, took: performance.now() - started }
  }
}
