/*
 * Opens a page with a heading, a text and a row of buttons, and resolves with the index of the
 * pressed one. The page answers through its `ask` binding, which arrives here as
 * `Runtime.bindingCalled`. The listeners are set before `openPanel` loads the box, so that no load
 * or answer is missed.
 */
import type { MessageBoxOptions } from '../../desktop/platform.ts'
import type { Engine } from './chromium.ts'
import { openPanel } from './panel.ts'

/** Tells or asks the person something in a window of its own, and answers which button was pressed. */
export async function showMessageBox(
  engine: Engine,
  { message, detail, buttons = ['OK'], cancelId = 0 }: MessageBoxOptions,
): Promise<{ response: number }> {
  const page = await engine.openPage()
  const { session } = page
  return new Promise((resolve, reject) => {
    // Closing the window counts as cancelling. After an answer the session ends as well, but a
    // promise settles once, so the first answer stands.
    void session.ended.then(() => resolve({ response: cancelId }))
    session.on('Runtime.bindingCalled', ({ payload }: { payload: string }) => {
      // The payload is "cancel" for Escape, or an index as text: "1" becomes 1.
      resolve({ response: payload === 'cancel' ? cancelId : Number(payload) })
      void page.close().catch(() => {})
    })
    session.on('Page.loadEventFired', () => {
      // JSON makes the texts literals in the expression, so quotes in a message can't break it.
      const contents = JSON.stringify({ message, detail, buttons })
      // The blank page may load first, and knows no `show`. Of a closed window `ended` tells.
      session.send('Runtime.evaluate', { expression: `show(${contents})` }).catch(() => undefined)
    })
    openPanel(page, { title: 'Zelto Chat', width: 480, height: 240, markup: MARKUP, script: runBox }).catch(reject)
  })
}

const MARKUP = `<style>
  h1 { font-size: 16px; margin: 0 } p { margin: 0; flex: 1; overflow: auto; white-space: pre-wrap; overflow-wrap: anywhere }
</style>
<form role="alertdialog" aria-labelledby="message" aria-describedby="detail">
  <h1 id="message"></h1><p id="detail"></p><footer id="buttons"></footer>
</form>`

/** Runs in the box's page. */
function runBox() {
  const { ask } = window as unknown as { ask(text: string): void }
  onkeydown = event => event.key === 'Escape' && ask('cancel')
  Object.assign(window, {
    show({ message, detail, buttons }: { message: string; detail: string; buttons: string[] }) {
      document.getElementById('message')!.textContent = message
      document.getElementById('detail')!.textContent = detail
      document.getElementById('buttons')!.replaceChildren(
        ...buttons.map((name, index) => {
          const button = document.createElement('button')
          button.type = 'button'
          button.textContent = name
          button.onclick = () => ask(String(index))
          return button
        }),
      )
      // Enter or Space then presses the first button at once.
      document.querySelector('button')!.focus()
    },
  })
}
