/*
 * Lists the other folders in the page's own room as buttons and moves the page to the one pressed.
 * While `movePage` runs, the buttons and Escape are blocked; success closes the panel, and failure
 * shows a text and lets the person try again.
 */
import { useState } from 'react'
import { failureText } from '../../chat-core/artifacts/failures.ts'
import { movePage } from '../../chat-core/artifacts/folders.ts'
import { LIBRARY_FOLDER } from '../../chat-core/artifacts/library/rules.ts'
import type { LibraryItem } from '../../chat-core/artifacts/library/walk.ts'
import { ErrorLine, PillButton, Row, Text, useKeys } from '../kit/index.ts'
import { useArtifacts, useStores } from '../stores.tsx'
import styles from './viewer.module.css'

/** Puts the open page into another folder of its room. */
export function MovePanel({ item, onClose }: { item: LibraryItem; onClose: () => void }) {
  const stores = useStores()
  const folders = useArtifacts(state => state.folders)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  // Shared by Escape and the cancel button, so neither can take the panel away during a move.
  const close = () => {
    if (!busy) onClose()
  }
  useKeys({ Escape: close })
  async function move(folderId: string) {
    setBusy(true)
    setError('')
    try {
      await movePage(stores, item, folderId)
      // `busy` stays set on success, as the panel counts on its owner to remove it; only the
      // failure path releases the buttons.
      onClose()
    } catch (failure) {
      setError(failureText(failure, 'Kunne ikke flytte.'))
      setBusy(false)
    }
  }
  // The room must match and the current folder is left out. If nothing remains, the cancel button
  // takes the initial focus.
  const others = folders.filter(({ folder, space }) =>
    space.space_id === item.space.space_id && folder.folder_id !== item.file.folder_id)
  return (
    <section className={styles.move} aria-label="Flytt side">
      <Text as="p" weight="600">Flytt siden til en mappe i {item.space.name}</Text>
      <Row wrap gap="sm">
        {others.map(({ folder, path }, index) => (
          <PillButton
            key={folder.folder_id}
            icon="folder"
            label={[LIBRARY_FOLDER, ...path].join(' / ')}
            autoFocus={index === 0}
            disabled={busy}
            onPress={() => void move(folder.folder_id)}
          />
        ))}
      </Row>
      <ErrorLine text={error} />
      <PillButton label="Avbryt flytting" autoFocus={others.length === 0} disabled={busy} onPress={close} />
    </section>
  )
}
