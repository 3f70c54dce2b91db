import { BrokenRule } from '../chat-core/artifacts/document/fields.ts'
import { drawPage } from '../chat-core/artifacts/drawing.ts'

/** Draws one page, away from the thread that people type on. */
addEventListener('message', ({ data }: MessageEvent<unknown>) => {
  drawPage(data).then(postMessage, (error: Error) => postMessage({ refused: error instanceof BrokenRule ? error.message : '' }))
})
