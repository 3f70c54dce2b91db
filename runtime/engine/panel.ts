import { pressOnce } from '../../common/pressOnce.ts'
import type { BlankPage } from './chromium.ts'

type Panel = {
  title: string
  width: number
  height: number
  /** Follows the styles that all panels share. */
  markup: string
  /** Runs in the page, and calls `ask(text)` there to be heard. It travels as text, so it can use nothing else. */
  script: () => void
}

/** Turns a blank window into a small one of ours, which asks the person something. */
export async function openPanel({ session, windowId }: BlankPage, panel: Panel): Promise<void> {
  const { title, width, height, markup, script } = panel
  const page = `<!doctype html><meta charset="utf-8"><title>${title}</title>${STYLE}${markup}<script>(${pressOnce})();(${script})()</script>`
  const body = Buffer.from(page).toString('base64')
  session.on('Fetch.requestPaused', ({ requestId }) => {
    session.send('Fetch.fulfillRequest', { requestId, responseCode: 200, body }).catch(() => {})
  })
  await Promise.all([
    session.send('Page.enable'),
    session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: 'ask' }),
    session.send('Browser.setWindowBounds', { windowId, bounds: { width, height } }),
  ])
  await session.send('Page.navigate', { url: ADDRESS })
}

/** Nobody is asked there: the page comes from here. The engine runs scripts only in pages that have an address. */
const ADDRESS = 'https://panel.zelto.internal/'

const STYLE = `<meta name="color-scheme" content="light dark">
<style>
  body { font: 14px/1.4 system-ui, sans-serif; margin: 0; padding: 16px; height: 100vh; box-sizing: border-box }
  form { display: flex; flex-direction: column; gap: 10px; height: 100% }
  input, button { font: inherit; padding: 5px 10px }
  footer { display: flex; gap: 10px; justify-content: end }
</style>`
