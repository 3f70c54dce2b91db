/** What stands above the field: what the text answers, and what there is to know before it is sent. */
import type { ReactNode } from 'react'
import { Icon, type IconName } from '../icons/index.ts'
import { classes, IconButton, Text, TextButton } from '../kit/index.ts'
import type { ScreenshotControls } from './ScreenshotButton.tsx'
import { clipboardNote } from './screenshots.ts'
import styles from './strips.module.css'

export type ReplyTarget = {
  sender: string
  /** In place of "Svar til" with the sender. */
  title?: string
  body: string
}

/** Without `onCancel` it is too late for that. */
export function ReplyStrip({ sender, title, body, onCancel }: ReplyTarget & { onCancel?: () => void }) {
  return (
    <div className={classes(styles.strip, styles.reply)}>
      <div className={styles.words}>
        <Text as="div" lines={1} size="secondary" weight="600" tone="accent">{title ?? `Svar til ${sender}`}</Text>
        <Text as="div" lines={1} size="secondary" tone="muted">{body}</Text>
      </div>
      <IconButton icon="close" label="Avbryt svar" size={32} disabled={!onCancel} onPress={onCancel} />
    </div>
  )
}

export function Note({ icon, text }: { icon: IconName; text: string }) {
  return (
    <p className={styles.note} role="status">
      <Icon name={icon} size={14} />
      <span>{text}</span>
    </p>
  )
}

type ScreenshotNotesProps = Omit<ScreenshotControls, 'onCapture' | 'busy' | 'copyPref'> & { hasFiles: boolean }

export function ScreenshotNotes({
  problem, copied, clipboardNote: isCopied, hasFiles, onOpenSettings, onDismissProblem,
}: ScreenshotNotesProps) {
  return (
    <>
      {isCopied && hasFiles && !copied && <Note icon="copy" text={clipboardNote} />}
      {problem && (
        <Framed icon="lock" text={problem} isProblem onClose={onDismissProblem}>
          {onOpenSettings && (
            <TextButton aria-label="Åpne Systeminnstillinger" onPress={onOpenSettings}>
              Systeminnstillinger
            </TextButton>
          )}
        </Framed>
      )}
      {copied && <Framed icon="copy" text={copied} onClose={onDismissProblem} />}
    </>
  )
}

function Framed({ icon, text, isProblem, onClose, children }: {
  icon: IconName
  text: string
  isProblem?: boolean
  onClose: () => void
  children?: ReactNode
}) {
  return (
    <div
      className={classes(styles.strip, styles.framed, isProblem && styles.problem)}
      role={isProblem ? 'alert' : 'status'}
    >
      <Icon name={icon} size={16} />
      <div className={styles.words}>{text} {children}</div>
      <IconButton icon="close" label="Skjul beskjeden" size={32} onPress={onClose} />
    </div>
  )
}
