/*
 * Draws one button whose label, action and icon follow the state of an upload. While the file is
 * on its way a press cancels it; after a failure it tries again if the attachment is still active,
 * and else discards it. Around the icon runs a ring with the progress, or a spinner when there is
 * none to show.
 */
import type { AttachmentItem } from '../../../chat-core/attachments/items.ts'
import { Icon } from '../../icons/index.ts'
import { Pressable, Spinner } from '../../kit/index.ts'
import { useStores } from '../../stores.tsx'
import styles from './PendingUploadBubble.module.css'

/** The round button on a file that is on its way: it ends the sending, tries again, or takes the file away. */
export function UploadControl({ item, size }: { item: AttachmentItem; size: number }) {
  const { cancelAttachment, discardAttachment, isAttachmentActive, retryAttachment } = useStores().attachments.getState()
  const { id, name, status, progress, isCancelling } = item
  // Label and action are picked as a pair so they can't disagree. All three actions take the id.
  const [label, press] = status !== 'failed'
    ? [`Avbryt sending av ${name}`, cancelAttachment] as const
    : isAttachmentActive(id)
      ? [`Prøv å sende ${name} igjen`, retryAttachment] as const
      : [`Fjern ${name}`, discardAttachment] as const
  const isFailed = status === 'failed'
  // At progress 0, or once cancelling has begun, the spinner takes the place of the ring.
  const isMoving = status === 'uploading' && progress > 0 && !isCancelling
  return (
    <Pressable
      className={styles.control}
      style={{ width: size, height: size }}
      aria-label={label}
      aria-busy={isCancelling}
      onPress={() => press(id)}
    >
      {isMoving && <ProgressRing progress={progress} size={size - 6} />}
      {!isFailed && !isMoving && <Spinner size={size - 6} />}
      <Icon name={isFailed && isAttachmentActive(id) ? 'refresh' : 'close'} size={isFailed ? 18 : 14} />
    </Pressable>
  )
}

const THICKNESS = 2.5

function ProgressRing({ progress, size }: { progress: number; size: number }) {
  // A stroke lies half on each side of its circle. At size 42 the radius is 19.75 and the outer
  // edge 21, just inside the drawing.
  const radius = (size - THICKNESS) / 2
  // The path counts as 1 long, so a progress of 0.4 is a dash over 40 % of the circle, with a gap
  // that covers the rest.
  const circle = { cx: size / 2, cy: size / 2, r: radius, fill: 'none', strokeWidth: THICKNESS, stroke: 'currentColor' }
  return (
    <svg className={styles.ring} width={size} height={size} aria-hidden>
      <circle {...circle} opacity={0.25} />
      <circle {...circle} pathLength={1} strokeDasharray={`${Math.min(1, progress)} 1`} />
    </svg>
  )
}
