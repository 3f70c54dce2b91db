/*
 * Shows the upload queue as a summary line with a progress bar, which opens into a list with a row
 * for each upload. Transfers reads the items from the upload store and passes them down; shareDone
 * turns them into the width of the bar and transferStatus turns one item into its text and tone.
 * Retry, cancel and clearing go straight to the store, and the changed items come back by the same
 * path. Whether the list is open is the only state kept here.
 */
import { useState } from 'react'
import {
  hasActiveUploads, transfers, transfersSummary, type UploadItem, type UploadState,
} from '../../../chat-core/drive/uploadQueue.ts'
import { formatFileSize } from '../../../chat-core/text/fileTypes.ts'
import { useEachFrame } from '../../eachFrame.ts'
import { Icon } from '../../icons/index.ts'
import { classes, IconButton, Pressable, ScrollArea, Text, TextButton, type TextTone } from '../../kit/index.ts'
import { renderProbe } from '../../renderProbe.ts'
import { useDrive, useStores } from '../../stores.tsx'
import { useReadHere } from '../../useToldHere.ts'
import styles from './sidebar.module.css'

/**
 * Stands outside the component so that the hook gets the same function on each drawing. The object
 * it returns is new on each call, but the items array in it is the store's own.
 */
const readItems = ({ items }: UploadState) => ({ items })

/** How the uploads are getting on. Nothing while there are none. */
export function Transfers() {
  renderProbe('Transfers')
  const { driveUploads } = useStores()
  const { items } = useEachFrame(driveUploads, readItems)
  const [isOpen, setOpen] = useState(false)
  // An open document lies over them.
  useReadHere(transfers.place, useDrive(state => state.activeId === null))
  // Has to come after the hooks above. Returning before one of them would change the number of
  // hooks between drawings, which React doesn't allow.
  if (items.length === 0) return null
  // Failure wins over activity in the choice of icon, while both styles can apply at once. With
  // one failed and one running upload, the icon is the cross but the line still shows the name of
  // the running one.
  const hasFailed = items.some(item => item.status === 'failed')
  const isActive = hasActiveUploads(items)
  // The first running item lends its name to the line. Without one, the line tells of a failure if
  // there is any, and otherwise just says "Overføringer".
  const running = items.find(item => item.status === 'running')
  const summary = transfersSummary(items)
  return (
    <>
      <Pressable
        className={classes(styles.summary, isActive && styles.active, hasFailed && styles.failed)}
        aria-label={`Overføringer: ${summary}`}
        aria-expanded={isOpen}
        onPress={() => setOpen(!isOpen)}
      >
        {hasFailed ? <Icon name="close" size={14} /> : isActive ? <Icon name="download" size={14} /> : (
          <span className={styles.done}><Icon name="check" size={14} /></span>
        )}
        <span className={styles.words}>
          <Text as="div" size="meta" weight="600" lines={1}>
            {running?.name ?? (hasFailed ? 'Noe gikk ikke' : 'Overføringer')}
          </Text>
          <span className={styles.progress}>
            <span className={styles.bar}><span style={{ width: `${Math.round(shareDone(items) * 100)}%` }} /></span>
            <span className={styles.count}>{summary}</span>
          </span>
        </span>
      </Pressable>
      {isOpen && <TransfersList items={items} />}
    </>
  )
}

/**
 * Gives the share of bytes sent, from 0 to 1, weighted by size and not by the number of files. A
 * finished item of 100 bytes and a running one with 50 of 300 sent give 150 / 400 = 0.375, which
 * is drawn as 38%.
 */
function shareDone(items: readonly UploadItem[]): number {
  const sum = (bytes: (item: UploadItem) => number) => items.reduce((total, item) => total + bytes(item), 0)
  const all = sum(item => item.total)
  // A finished item counts with its full total, whatever its sent figure says. A sum of zero gives
  // 0 instead of a division by zero, and the cap keeps the bar within its frame if more is sent
  // than the totals promise.
  return all > 0 ? Math.min(1, sum(item => (item.status === 'done' ? item.total : item.sent)) / all) : 0
}

/** Newest first. */
function TransfersList({ items }: { items: readonly UploadItem[] }) {
  // The rows are drawn from the copy that toReversed makes. Reversing in place would turn the
  // store's own queue around.
  const { driveUploads } = useStores()
  // Finished means done, failed or cancelled here, so the clear button also appears when nothing
  // has succeeded.
  const hasFinished = items.some(item => item.status !== 'queued' && item.status !== 'running')
  return (
    <div className={styles.transfers}>
      <ScrollArea className={styles.items}>
        {items.toReversed().map(item => <Transfer key={item.id} item={item} />)}
      </ScrollArea>
      {hasFinished && (
        <TextButton
          className={styles.clear}
          aria-label="Fjern ferdige overføringer"
          onPress={() => driveUploads.getState().clearFinished()}
        >
          Fjern ferdige
        </TextButton>
      )}
    </div>
  )
}

function Transfer({ item }: { item: UploadItem }) {
  const { driveUploads } = useStores()
  // A failed upload can be retried only while hasChanged is unset. The cancel button goes away as
  // soon as isCancelling is set, so the same upload isn't cancelled twice from here.
  const { id, name, status, hasChanged, isCancelling } = item
  const { text, tone } = transferStatus(item)
  return (
    <div className={styles.transfer} role="group" aria-label={`${name}: ${text}`}>
      <span className={styles.words}>
        <Text as="div" size="meta" weight="500" lines={1}>{name}</Text>
        <Text as="div" size="meta" tone={tone}>{text}</Text>
      </span>
      {status === 'failed' && !hasChanged && (
        <TextButton
          aria-label={`Prøv igjen: ${name}`}
          onPress={() => driveUploads.getState().retry(id)}
        >
          Prøv igjen
        </TextButton>
      )}
      {(status === 'queued' || status === 'running') && !isCancelling && (
        <IconButton icon="close" label={`Avbryt: ${name}`} size={28} iconSize={13} onPress={() => driveUploads.getState().cancel(id)} />
      )}
    </div>
  )
}

/**
 * Has a case for each status and no default, so that the type checker can point here when a new
 * status is added.
 */
function transferStatus({ status, size, sent, total, attempt, isCancelling, isRetried, error }: UploadItem): { text: string; tone: TextTone } {
  switch (status) {
    case 'running':
      // Checked first, because an upload keeps the status 'running' while it is being cancelled.
      if (isCancelling) return { text: 'Avbryter…', tone: 'muted' }
      // The fallback fills in when formatFileSize returns an empty text. The attempt is mentioned
      // from the second one on: attempt 1 adds nothing, attempt 2 adds "forsøk 2".
      return {
        text: `${formatFileSize(sent) || '0 B'} av ${formatFileSize(total)}${attempt > 1 ? ` · forsøk ${attempt}` : ''}`,
        tone: 'muted',
      }
    case 'queued':
      // The attempt to come is one above the stored number: after attempt 1 has been made, the
      // waiting item says "forsøk 2", the same number it shows once it runs.
      return { text: isRetried ? `Venter og prøver igjen (forsøk ${attempt + 1})` : 'I kø', tone: 'muted' }
    case 'done':
      // Takes the total when size is zero or not set.
      return { text: `Lastet opp · ${formatFileSize(size || total)}`, tone: 'ok' }
    case 'failed':
      // An item can fail without an error text, and then gets a general one.
      return { text: error ?? 'Gikk ikke', tone: 'danger' }
    case 'cancelled':
      return { text: 'Avbrutt', tone: 'muted' }
  }
}
