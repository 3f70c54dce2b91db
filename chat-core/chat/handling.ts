/** Who answers a customer: the assistant, until a person takes over. */
import type { Conversation } from '../api/types.ts'
import { displayNameFromEmail } from '../text/names.ts'

export type HandlingAction = 'take_over' | 'release'
export type HandlingLabel = {
  mode: 'assistant' | 'human'
  mine: boolean
  label: string
  /** What the person can do about it. */
  action: HandlingAction
  actionLabel: string
}

export const isPortalConversation = ({ kind }: Pick<Conversation, 'kind'>) => kind === 'portal'

/**
 * A missing or empty handler means that the assistant answers. Addresses are compared without
 * regard to case.
 */
export function handlingLabel(row: Conversation, me: string): HandlingLabel {
  const { handled_by: handler, handled_by_name: handlerName } = row
  if (!handler) {
    return { mode: 'assistant', mine: false, label: 'Nuvra svarer', action: 'take_over', actionLabel: 'Ta over' }
  }
  const mine = handler.toLowerCase() === me.toLowerCase()
  // A stored name is used whole; only one derived from the address is cut to its first word, and
  // the address itself is the last resort.
  const name = mine ? 'Du' : handlerName || displayNameFromEmail(handler).split(' ')[0] || handler
  return {
    mode: 'human',
    mine,
    label: `${name} svarer`,
    action: mine ? 'release' : 'take_over',
    actionLabel: mine ? 'Gi tilbake til Nuvra' : 'Ta over',
  }
}

/**
 * Answers a new row. Without a handler the name and the time go as well; a change of handler keeps
 * a `handled_since` that is already there.
 */
export const withHandling = (
  row: Conversation,
  handler: string | null,
  name: string | null,
  now = new Date(),
): Conversation => ({
  ...row,
  handled_by: handler,
  handled_by_name: handler && name,
  handled_since: handler && (row.handled_since ?? now.toISOString()),
})
