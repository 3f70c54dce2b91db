import { parseRef } from '../../../chat-core/api/refs.ts'
import type { Message } from '../../../chat-core/api/types.ts'
import type { Card } from '../../../chat-core/cards/card.ts'
import { messageScope } from '../../../chat-core/cards/postActions.ts'
import { DIRECT } from '../../../chat-core/chat/rows.ts'
import { CardView } from '../../cards/CardView.tsx'
import { cardScopeContext } from '../../cards/PostActionButton.tsx'
import { useStores } from '../../stores.tsx'

/** A card that the server put into a message. Its buttons speak for the conversation's company. */
export function MessageCard({ message, card }: { message: Message; card: Card }) {
  const { composer } = useStores()
  const { conversation_id: conversation, message_seq: seq } = message
  const { company } = parseRef(conversation)
  return (
    <cardScopeContext.Provider value={messageScope(conversation, seq)}>
      <CardView
        card={card}
        company={company === DIRECT ? undefined : company}
        onPrompt={({ text }) => composer.getState().addPrompt(conversation, text)}
      />
    </cardScopeContext.Provider>
  )
}
