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
  await Promise.all([
    session.send('Page.enable'),
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: 'ask' }),
    session.send('Browser.setWindowBounds', { windowId, bounds: { width, height } }),
  ])
  const page = `<!doctype html><title>${title}</title>${STYLE}${markup}<script>(${script})()</script>`
  await session.send('Page.navigate', { url: `data:text/html;charset=utf-8,${encodeURIComponent(page)}` })
}

const STYLE = `<meta name="color-scheme" content="light dark">
<style>
  body { font: 14px/1.4 system-ui, sans-serif; margin: 0; padding: 16px; height: 100vh; box-sizing: border-box }
  form { display: flex; flex-direction: column; gap: 10px; height: 100% }
  input, button { font: inherit; padding: 5px 10px }
  footer { display: flex; gap: 10px; justify-content: end }
</style>`
