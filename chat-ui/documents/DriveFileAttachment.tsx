import { useEffect } from 'react'
import { useStore } from 'zustand'
import { isArtifactFile } from '../../chat-core/artifacts/files.ts'
import { openArtifact } from '../../chat-core/artifacts/showing.ts'
import { documentUnavailableText } from '../../chat-core/drive/cards.ts'
import { driveFileName, driveFileSubtitle } from '../../chat-core/drive/files.ts'
import { openDriveFile } from '../../chat-core/drive/opening.ts'
import { Icon } from '../icons/index.ts'
import { classes, IconTile, Pressable, Text } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import { useToday } from '../useToday.ts'
import styles from './documents.module.css'

/** A document of the workspace's files, as it stands in a message. It opens for those who may see it. */
export function DriveFileAttachment({ fileId, mine }: { fileId: string | null | undefined; mine: boolean }) {
  const stores = useStores()
  const { driveCards } = stores
  const card = useStore(driveCards, state => (fileId ? state.cards[fileId] : undefined))
  const today = useToday()
  useEffect(() => void driveCards.getState().load(fileId), [driveCards, fileId])

  const file = card?.file
  const isUnavailable = !fileId || card?.status === 'unavailable'
  const hasFailed = card?.status === 'error'
  const [title, subtitle] = file
    ? [driveFileName(file), driveFileSubtitle(file, today)]
    : isUnavailable
      ? [documentUnavailableText, 'Du har ikke tilgang til dette dokumentet.']
      : hasFailed ? ['Kunne ikke hente dokumentet', 'Trykk for å prøve igjen'] : ['Dokument', 'Henter …']
  const isArtifact = file ? isArtifactFile(file) : false
  const content = (
    <>
      <IconTile icon={isUnavailable ? 'lock' : isArtifact ? 'artifact' : 'file'} size={36} iconSize={18} />
      <span className={styles.words}>
        <Text as="div" lines={1} weight="600" size="secondary">{title}</Text>
        <Text as="div" lines={1} size="meta" tone="muted">{subtitle}</Text>
      </span>
      {file && <Icon name="chevron-right" size={16} />}
    </>
  )
  const look = classes(styles.card, mine && styles.mine, isUnavailable && styles.unavailable)
  if (!fileId || !(file || hasFailed)) return <div className={look}>{content}</div>
  return (
    <Pressable
      className={look}
      aria-label={file ? `Åpne ${title}` : undefined}
      onPress={() => {
        void driveCards.getState().load(fileId, { force: true })
        if (file) (isArtifact ? openArtifact : openDriveFile)(stores, fileId)
      }}
    >
      {content}
    </Pressable>
  )
}
