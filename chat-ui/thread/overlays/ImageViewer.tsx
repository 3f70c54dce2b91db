import { useEffect, useEffectEvent, useRef, useState, type PointerEvent, type WheelEvent } from 'react'
import type { Message, MessageAttachment } from '../../../chat-core/api/types.ts'
import { isImageAttachment } from '../../../chat-core/attachments/links.ts'
import type { ImageTarget } from '../../../chat-core/shell/threadOverlays.ts'
import { daySeparatorLabel, formatClock } from '../../../chat-core/text/dates.ts'
import { useHost } from '../../host.tsx'
import { IconButton, Spinner, Text, useFocusInside, useKeys } from '../../kit/index.ts'
import { useOpenLink } from '../../openLink.ts'
import { nameOf, usePeople } from '../../people/names.ts'
import { useChat, useStores } from '../../stores.tsx'
import { useAttachmentUrl } from '../attachments/useAttachmentUrl.ts'
import styles from './ImageViewer.module.css'
import { fitted, moveBy, zoomAt } from './zoom.ts'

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

  const viewer = useRef<HTMLDivElement>(null)
  useKeys({ Escape: onClose }, { modal: true })
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    if (event.key === 'ArrowLeft') go(-1)
    if (event.key === 'ArrowRight') go(1)
  })
  useFocusInside(viewer)
  useEffect(() => {
    window.addEventListener('keydown', onKey)
    return () => window.removeEventListener('keydown', onKey)
  }, [])

  if (!item) return null
  const { message, attachment } = item
  const place = { conversationId: image.conversationId, messageSeq: message.message_seq, index: attachment.index }
  const about = [
    daySeparatorLabel(message.created_at),
    formatClock(message.created_at),
    items.length > 1 && `${at + 1} av ${items.length}`,
  ]
  return (
    <div ref={viewer} className={styles.viewer} role="dialog" aria-modal aria-label="Bilde" tabIndex={-1}>
      <header className={styles.header}>
        <IconButton icon="close" label="Lukk" size={40} onPress={onClose} />
        <div className={styles.words}>
          <Text as="div" lines={1} weight="600">{nameOf(people, message.sender_email)}</Text>
          <Text as="div" lines={1} size="meta" className={styles.about}>{about.filter(Boolean).join(' · ')}</Text>
        </div>
        <LinkButtons place={place} />
      </header>
      <div className={styles.body}>
        <Picture key={`${place.messageSeq} ${place.index}`} place={place} name={attachment.name || 'Bilde'} onSwipe={go} />
        {items.length > 1 && (
          <>
            <IconButton
              className={styles.previous} icon="back" label="Forrige bilde" size={44} disabled={at === 0}
              onPress={() => go(-1)}
            />
            <IconButton
              className={styles.next} icon="chevron-right" label="Neste bilde" size={44}
              disabled={at === items.length - 1} onPress={() => go(1)}
            />
          </>
        )}
      </div>
      {message.body && <Text as="div" lines={4} className={styles.caption}>{message.body}</Text>}
    </div>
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

const SWIPE = 40

type PictureProps = { place: ImageTarget; name: string; onSwipe: (step: number) => void }

function Picture({ place, name, onSwipe }: PictureProps) {
  const { url, failed, reload } = useAttachmentUrl(place)
  const frame = useRef<HTMLDivElement>(null)
  const [zoom, setZoom] = useState(fitted)
  const from = useRef<{ x: number; y: number } | null>(null)

  const zoomBy = (factor: number, { clientX, clientY }: { clientX: number; clientY: number }) => {
    const { left, top, width, height } = frame.current!.getBoundingClientRect()
    const point = { x: clientX - left - width / 2, y: clientY - top - height / 2 }
    setZoom(last => zoomAt(last, factor, point, { width, height }))
  }
  const move = (x: number, y: number) => setZoom(last => moveBy(last, x, y, frame.current!.getBoundingClientRect()))
  const onWheel = (event: WheelEvent) => {
    // Two fingers on a trackpad come as a wheel with the control key.
    if (event.ctrlKey || zoom.scale === 1) zoomBy(Math.exp(-event.deltaY / 300), event)
    else move(-event.deltaX, -event.deltaY)
  }
  const onPointerMove = (event: PointerEvent) => {
    if (from.current && zoom.scale > 1) move(event.movementX, event.movementY)
  }
  const onPointerUp = (event: PointerEvent) => {
    const x = event.clientX - (from.current?.x ?? event.clientX)
    const y = event.clientY - (from.current?.y ?? event.clientY)
    from.current = null
    if (zoom.scale === 1 && Math.abs(x) > SWIPE && Math.abs(x) > 1.5 * Math.abs(y)) onSwipe(x < 0 ? 1 : -1)
  }

  if (!url) return <div className={styles.frame}>{failed ? 'Kunne ikke hente bildet' : <Spinner size={28} />}</div>
  return (
    <div
      ref={frame}
      className={styles.frame}
      onWheel={onWheel}
      onDoubleClick={event => (zoom.scale > 1 ? setZoom(fitted) : zoomBy(2, event))}
      onPointerDown={event => {
        from.current = { x: event.clientX, y: event.clientY }
        event.currentTarget.setPointerCapture(event.pointerId)
      }}
      onPointerMove={onPointerMove}
      onPointerUp={onPointerUp}
    >
      <img
        src={url}
        alt={name}
        draggable={false}
        style={{ transform: `translate(${zoom.x}px, ${zoom.y}px) scale(${zoom.scale})` }}
        onError={reload}
      />
    </div>
  )
}
