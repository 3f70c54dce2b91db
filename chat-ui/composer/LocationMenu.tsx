import { sameConversation } from '../../chat-core/chat/accountChange.ts'
import { formatLocationMessage } from '../../chat-core/text/place.ts'
import { useHost } from '../host.tsx'
import { Sheet, SheetItem } from '../kit/index.ts'
import { useStores } from '../stores.tsx'

/** Sends to the open conversation where the person is. */
export function LocationMenu({ onClose }: { onClose: () => void }) {
  const { chat } = useStores()
  const { findPlace } = useHost()
  async function send() {
    onClose()
    const isCurrent = sameConversation(chat.getState)
    const place = await findPlace?.()
    const text = place && formatLocationMessage(place)
    // Finding it takes a while, and nobody else may learn of it.
    if (text && isCurrent()) void chat.getState().send(text)
  }
  return (
    <Sheet dialog role="menu" title="Lokasjon" accessibilityLabel="Del lokasjon" onClose={onClose}>
      <SheetItem
        icon="place"
        label="Send nåværende posisjon"
        hint="Én posisjon, sendt som et kort i samtalen"
        onPress={() => void send()}
      />
    </Sheet>
  )
}
