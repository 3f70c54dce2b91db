import { isUnanswered } from '../api/client.ts'
import { isSamePerson } from './posts.ts'

/** When something was first sent, and what stood there before. */
export type Try = { at: number; known: readonly string[] }

/** So far may the clocks of this machine and the server be apart. */
const CLOCKS_APART_MS = 5 * 60_000

/**
 * Sends what everybody would see twice. The server knows no key by which to tell a second try, so when no answer comes we
 * look whether the work was done all the same. `unsure`: an earlier try ended like that.
 */
export async function sendOnce<Item>({ send, find, unsure }: {
  send: () => Promise<Item>
  find: () => Promise<Item | undefined>
  unsure: boolean
}): Promise<Item> {
  const earlier = unsure && (await find())
  if (earlier) return earlier
  try {
    return await send()
  } catch (error) {
    const found = isUnanswered(error) && (await find().catch(() => undefined))
    if (found) return found
    throw error
  }
}

type Written = { author_email?: string; created_at?: string; body?: string }

/** Whether this is what the try has sent. */
export const isOfTry = ({ at, known }: Try, id: string, written: Written, { me, text }: { me: string; text: string }) =>
  !known.includes(id)
  && isSamePerson(written.author_email, me)
  && (written.body ?? '').trim() === text
  && Date.parse(written.created_at ?? '') >= at - CLOCKS_APART_MS
