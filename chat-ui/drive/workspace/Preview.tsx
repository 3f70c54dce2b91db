/*
 * Shows one document in a modal panel over the list, with ways to open, download or close it. It
 * holds no state of its own: buttons, keys and the scrim all end in the callbacks from the parent.
 * The panel ref serves both to bring the focus inside and to bound its movement there.
 */
import { useRef } from 'react'
import type { DriveFile } from '../../../chat-core/api/driveRecords.ts'
import { driveFileName } from '../../../chat-core/drive/files.ts'
import { formatDayAndClock } from '../../../chat-core/text/dates.ts'
import { fileTypeLabel, formatFileSize } from '../../../chat-core/text/fileTypes.ts'
import { DocumentPreview } from '../../documents/DocumentPreview.tsx'
import { FileTypeBadge } from '../../documents/FileTypeBadge.tsx'
import { IconButton, moveFocus, PillButton, PrimaryPillButton, Text, useFocusInside, useKeys } from '../../kit/index.ts'
import { useToday } from '../../useToday.ts'
import styles from './overlays.module.css'

/** A quick look at a document, over the list. */
export function Preview({ file, onOpen, onDownload, onClose }: {
  file: DriveFile
  /**
   * Reached by the main button, by Enter, and by ⌘ or Ctrl with the down arrow or O.
   */
  onOpen: () => void
  onDownload: () => void
  onClose: () => void
}) {
  const today = useToday()
  const panel = useRef<HTMLDivElement>(null)
  useFocusInside(panel)
  // A button that has the focus is pressed by these keys.
  const unlessOnButton = (act: () => void) => ({ target }: KeyboardEvent) =>
    target instanceof Element && target.matches('button') ? false : act()
  // Without ⌘ or Ctrl the action is left alone and false comes back, as in unlessOnButton, so a
  // plain down arrow or O opens nothing.
  const withMod = (act: () => void) => ({ metaKey, ctrlKey }: KeyboardEvent) => (metaKey || ctrlKey ? act() : false)
  useKeys({
    'Escape': onClose,
    ' ': unlessOnButton(onClose),
    'Enter': unlessOnButton(onOpen),
    'ArrowDown': withMod(onOpen),
    'o': withMod(onOpen),
  }, { modal: true })
  const { mime_type: type, filename, byte_size: size, version_no: version, updated_at: updated } = file
  const name = driveFileName(file)
  // Parts that don't apply are empty strings, which filter(Boolean) drops before joining, so no
  // separator is left dangling. Version 3 adds "v3"; version 1 adds nothing.
  const about = [
    fileTypeLabel(type, filename),
    formatFileSize(size),
    version && version > 1 ? `v${version}` : '',
    formatDayAndClock(updated, today),
  ]
  // Key presses bubble up to this div from the panel, and moveFocus gets the panel as its limit.
  // The scrim lies outside it and has tabIndex -1, so it is for the pointer and not a stop for
  // Tab.
  return (
    <div className={styles.preview} onKeyDown={event => panel.current && moveFocus(event, panel.current)}>
      <button type="button" className={styles.scrim} aria-label="Lukk forhåndsvisningen" tabIndex={-1} onClick={onClose} />
      <div
        ref={panel}
        className={styles.panel}
        role="dialog"
        aria-modal
        aria-label={`Forhåndsvisning av ${name}`}
        tabIndex={-1}
      >
        <header className={styles.head}>
          <FileTypeBadge file={file} size={28} />
          <div className={styles.words}>
            <Text as="h2" weight="600" lines={1}>{name}</Text>
            <Text as="p" size="meta" tone="muted" lines={1}>{about.filter(Boolean).join(' · ')}</Text>
          </div>
          <PillButton icon="download" label="Last ned" onPress={onDownload} />
          <PrimaryPillButton label="Åpne dokument" onPress={onOpen} />
          <IconButton icon="close" label="Lukk" size={32} onPress={onClose} />
        </header>
        <div className={styles.document}><DocumentPreview file={file} /></div>
        <Text as="p" size="meta" tone="muted" className={styles.keys}>Space eller Esc lukker · ⌘↓ åpner dokumentet</Text>
      </div>
    </div>
  )
}
