import { BrokenRule } from '../chat-core/artifacts/document/fields.ts'
import { drawPage, type DrawnPage, type DrawPage } from '../chat-core/artifacts/drawing.ts'

/** Draws a page in a thread of its own, which ends with it: nobody's typing waits, and nothing of the page stays. */
export const drawPageAside: DrawPage = document =>
  new Promise((resolve, reject) => {
    const thread = new Worker(new URL('./drawing.worker.ts', import.meta.url), { type: 'module' })
    thread.onmessage = ({ data }: MessageEvent<DrawnPage | { refused: string }>) => {
      thread.terminate()
      if ('refused' in data) reject(new BrokenRule(data.refused))
      else resolve(data)
    }
    // Slow is better than not at all.
    thread.onerror = () => {
      thread.terminate()
      resolve(drawPage(document))
    }
    thread.postMessage(document)
  })
