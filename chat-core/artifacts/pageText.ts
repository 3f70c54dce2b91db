import { ZeltoHttpError } from '../api/client.ts'
import { readBodyWithLimit } from '../documents/loading.ts'
import { LARGEST_PAGE } from './page/page.ts'

/** Reads a page as it comes, and no byte beyond the largest. `tooLarge` is what such a page fails with. */
export async function readPageText(answer: Response, tooLarge: string, signal?: AbortSignal): Promise<string> {
  const pieces = await readBodyWithLimit(answer, LARGEST_PAGE, signal).catch(error => {
    throw error instanceof ZeltoHttpError ? error : new Error(tooLarge)
  })
  // What came before somebody went on is no page.
  signal?.throwIfAborted()
  return new Blob(pieces).text()
}
