import type { ReactNode } from 'react'
import { parseRef } from '../../../chat-core/api/refs.ts'
import type { Message } from '../../../chat-core/api/types.ts'
import type { Card } from '../../../chat-core/cards/card.ts'
import { messageScope } from '../../../chat-core/cards/postActions.ts'
import { DIRECT } from '../../../chat-core/chat/rows.ts'
import { CardView } from '../../cards/CardView.tsx'
import { cardScopeContext } from '../../cards/useBegun.ts'
import { useStores } from '../../stores.tsx'

/** A card that the server put into a message. Its buttons speak for the conversation's company. */
export function MessageCard({ message, card }: { message: Message; card: Card }) {
  const { composer, shell } = useStores()
  return (
    <CardPlace message={message}>
      <CardView
        card={card}
        company={companyOfMessage(message) ?? undefined}
        onTask={seed => shell.getState().show({ kind: 'task', message, seed })}
        onSettings={({ screen }) =>
          shell.getState().show({ kind: 'channelSettings', conversation: message.conversation_id, screen })}
        onPrompt={({ text }) => composer.getState().addPrompt(message.conversation_id, text)}
      />
    </CardPlace>
  )
}

/** What is begun in a card is known by the message around it. */
export function CardPlace({ message, children }: { message: Message; children: ReactNode }) {
  const scope = messageScope(message.conversation_id, message.message_seq)
  return <cardScopeContext.Provider value={scope}>{children}</cardScopeContext.Provider>
}

/** The company whose conversation the message stands in; null outside companies. */
export function companyOfMessage(message: Message): string | null {
  const { company } = parseRef(message.conversation_id)
  return company === DIRECT ? null : company
}
