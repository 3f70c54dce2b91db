import { useState } from 'react'
import type { Message, MessageAttachment } from '../../../chat-core/api/types.ts'
import { isImageAttachment } from '../../../chat-core/attachments/links.ts'
import type { ImageTarget } from '../../../chat-core/shell/threadOverlays.ts'
import { daySeparatorLabel, formatClock } from '../../../chat-core/text/dates.ts'
import { useHost } from '../../host.tsx'
import { IconButton } from '../../kit/index.ts'
import { useOpenLink } from '../../openLink.ts'
import { nameOf, usePeople } from '../../people/names.ts'
import { LargePicture, PictureViewer } from '../../pictures/PictureViewer.tsx'
import { useChat, useStores } from '../../stores.tsx'
import { useToday } from '../../useToday.ts'
import { useAttachmentUrl } from '../attachments/useAttachmentUrl.ts'

type ImageItem = { message: Message; attachment: MessageAttachment }

/** Every picture of the thread, in order. */
export const threadImageItems = (messages: readonly Message[]): ImageItem[] =>
  messages.flatMap(message =>
    message.deleted ? [] : (message.attachments ?? []).filter(isImageAttachment).map(attachment => ({ message, attachment })),
  )

function alone({ conversationId, messageSeq, index }: ImageTarget, { name, ...sent }: SharedImage): ImageItem {
  const message = { ...sent, conversation_id: conversationId, message_seq: messageSeq, body: '' }
  return { message, attachment: { index, name } }
}
type SharedImage = NonNullable<ImageTarget['shared']>

/** Shows one picture large, and leads to the others of the thread. */
export function ImageViewer({ image, onClose }: { image: ImageTarget; onClose: () => void }) {
  const messages = useChat(state => state.thread?.messages) ?? []
  const people = usePeople()
  const today = useToday()
  // By place and not by number: older pictures may join the list while it is open.
  const [shown, setShown] = useState(image)
  const loaded = threadImageItems(messages)
  const found = loaded.findIndex(({ message, attachment }) =>
    message.message_seq === shown.messageSeq && attachment.index === shown.index)
  const items = found < 0 && shown.shared ? [alone(shown, shown.shared)] : loaded
  const at = Math.max(0, found)
  const item = items[at]
  const go = (step: number) => {
    const next = items[at + step]
    if (next) setShown({ ...image, messageSeq: next.message.message_seq, index: next.attachment.index, shared: undefined })
  }

  if (!item) return null
  const { message, attachment } = item
  const place = { conversationId: image.conversationId, messageSeq: message.message_seq, index: attachment.index }
  const about = [
    daySeparatorLabel(message.created_at, today),
    formatClock(message.created_at),
    items.length > 1 && `${at + 1} av ${items.length}`,
  ]
  return (
    <PictureViewer
      title={nameOf(people, message.sender_email)}
      about={about.filter(Boolean).join(' · ')}
      tools={<LinkButtons place={place} />}
      caption={message.body}
      at={at}
      count={items.length}
      onStep={go}
      onClose={onClose}
    >
      <Picture key={`${place.messageSeq} ${place.index}`} place={place} name={attachment.name || 'Bilde'} onSwipe={go} />
    </PictureViewer>
  )
}

/** Both need the server's address, and a new one each time, since they run out. */
function LinkButtons({ place: { conversationId, messageSeq, index } }: { place: ImageTarget }) {
  const { attachmentLinks } = useStores()
  const { copyText } = useHost()
  const openLink = useOpenLink()
  const withLink = (run: (url: string) => Promise<unknown>) => () =>
    void attachmentLinks
      .resolveAttachmentUrl(conversationId, messageSeq, index, { remote: true })
      .then(run)
      // The picture itself tells when it can't be had.
      .catch(() => undefined)
  return (
    <>
      {copyText && <IconButton icon="copy" label="Kopier bildelenke" size={40} onPress={withLink(copyText)} />}
      <IconButton icon="external" label="Åpne i nettleseren" size={40} onPress={withLink(url => openLink(url))} />
    </>
  )
}

function Picture({ place, name, onSwipe }: { place: ImageTarget; name: string; onSwipe: (step: number) => void }) {
  const { url, failed, reload } = useAttachmentUrl(place)
  return <LargePicture {...{ url, failed, name, onSwipe }} onError={reload} />
}
