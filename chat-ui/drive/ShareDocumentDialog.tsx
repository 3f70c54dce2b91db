/*
 * Leads through two steps in one dialog: choose a document from the rooms, then decide who may
 * read it and send it to the conversation. The chosen file is the only state that tells the steps
 * apart. Browsing uses the same drive store and FolderRows as Files, with a press on a document
 * choosing it instead of opening it. The sending itself is left to shareToChat, and the dialog
 * closes when that reports success.
 */
import { useEffect, useRef, useState } from 'react'
import type { GrantMode } from '../../chat-core/api/drive.ts'
import type { DriveFile } from '../../chat-core/api/driveRecords.ts'
import type { Conversation } from '../../chat-core/api/types.ts'
import { driveFileName, driveFileSubtitle } from '../../chat-core/drive/files.ts'
import { shareToChat, showDocumentsToSend } from '../../chat-core/drive/sharing.ts'
import { hasPermission } from '../../chat-core/drive/spaces.ts'
import {
  Column, EmptyText, ErrorLine, OptionChips, PillButton, PrimaryPillButton, RadioGroup, Row, ScrollArea, Sheet, Text,
  walkRows,
} from '../kit/index.ts'
import { useDrive, useStores } from '../stores.tsx'
import { DriveBreadcrumb } from './DriveBreadcrumb.tsx'
import styles from './drive.module.css'
import { FolderRows } from './FolderRows.tsx'
import { useListedPlace } from './listedPlace.ts'

type Props = { conversation: Conversation; onClose: () => void }

/** Sends a document into a conversation: first which one, then who may read it. */
export function ShareDocumentDialog({ conversation, onClose }: Props) {
  const stores = useStores()
  const [file, setFile] = useState<DriveFile | null>(null)
  // The result is returned to React, so a function given back by showDocumentsToSend runs as
  // cleanup when the dialog goes or the stores change.
  useEffect(() => showDocumentsToSend(stores), [stores])
  // Going back sets the file to null, which unmounts SendStep. The room and folder are kept in the
  // drive store, not in ChooseStep, so they don't hang on the step being mounted.
  return file
    ? <SendStep file={file} conversation={conversation} onBack={() => setFile(null)} onClose={onClose} />
    : <ChooseStep onFile={setFile} onClose={onClose} />
}

const emptyRoom = 'Rommet er tomt.'
const noRooms = 'Du har ingen rom i Filer ennå. Åpne Filer for å opprette ett.'

function ChooseStep({ onFile, onClose }: { onFile: (file: DriveFile) => void; onClose: () => void }) {
  const { drive } = useStores()
  const spaces = useDrive(state => state.spaces)
  const spaceId = useDrive(state => state.spaceId)
  // A failure of the list goes before one of the rooms, so a single line is shown. While there is
  // one, the empty text is withheld: nobody can tell then whether the place is empty.
  const error = useDrive(state => state.error ?? state.spacesError)
  const isEmpty = useDrive(state => state.files.length + state.folders.length === 0)
  // True for a first load or while the rooms are fetched, but not for a mere reload of a loaded
  // list.
  const isLoading = useDrive(state => (state.loading && !state.loaded) || state.loadingSpaces)
  // Shared by the scroll area and the virtualized rows. The rows come first in it, so unlike in
  // FilesList no start margin is needed.
  const scroller = useRef<HTMLDivElement>(null)
  return (
    <Sheet dialog role="dialog" title="Velg fra Filer" accessibilityLabel="Velg et dokument fra Filer" onClose={onClose}>
      <Column gap="sm">
        {spaces.length > 0 && (
          <>
            <OptionChips
              options={spaces.map(space => ({ key: space.space_id, label: space.name }))}
              value={spaceId}
              onChange={drive.getState().selectSpace}
            />
            <DriveBreadcrumb />
          </>
        )}
        <ErrorLine text={error} />
        <ScrollArea
          ref={scroller}
          className={styles.choices}
          shows={useListedPlace()}
          onKeyDown={event => walkRows(event, '[data-drive-row]')}
        >
          <FolderRows scroller={scroller} fileAction="Velg" onFile={onFile} />
          {isEmpty && !error && <EmptyText loading={isLoading} text={spaces.length > 0 ? emptyRoom : noRooms} />}
        </ScrollArea>
      </Column>
    </Sheet>
  )
}

function SendStep({ file, conversation, onBack, onClose }: Props & { file: DriveFile; onBack: () => void }) {
  const stores = useStores()
  const busy = useDrive(state => state.busy)
  const error = useDrive(state => state.actionError)
  // Begins with the choice that changes nobody's access. Going back and choosing again resets it,
  // because this step is mounted anew.
  const [grantMode, setGrantMode] = useState<GrantMode>('existing')
  // Judged on the document and not on its room. Without the right, the second option is disabled
  // and its description says why, while sending with existing access remains possible.
  const mayShare = hasPermission(file, 'share')
  const send = async () => {
    // After a failure the step stays open with the same choice, and actionError from the drive
    // store says what went wrong.
    if (await shareToChat(stores, file.file_id, conversation, grantMode)) onClose()
  }
  return (
    <Sheet dialog role="dialog" title="Del i samtalen" accessibilityLabel="Del dokument i samtalen" onClose={onClose}>
      <Column gap="md">
        <div>
          <Text as="p" weight="600">{driveFileName(file)}</Text>
          <Text as="p" size="meta" tone="muted">{driveFileSubtitle(file)}</Text>
        </div>
        <RadioGroup
          label="Hvem kan lese dokumentet"
          value={grantMode}
          onChange={setGrantMode}
          options={[
            {
              key: 'existing',
              label: 'Bare de som allerede har tilgang',
              description: 'Ingen tilganger endres. Deltakere uten tilgang ser et nøytralt kort uten tittel.',
            },
            {
              key: 'participants',
              label: 'Gi deltakerne lesetilgang',
              description: mayShare
                ? 'Gir dagens deltakere lesetilgang. Nye medlemmer får den ikke automatisk, og Zelto kontrollerer hvem som kan få den.'
                : 'Du har ikke rett til å dele dette dokumentet videre.',
              disabled: !mayShare,
            },
          ]}
        />
        <ErrorLine text={error} />
        <Row gap="sm" justify="flex-end">
          <PillButton label="Tilbake" disabled={busy} onPress={onBack} />
          <PrimaryPillButton label="Del" busy={busy} onPress={() => void send()} />
        </Row>
      </Column>
    </Sheet>
  )
}
