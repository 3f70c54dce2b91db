/*
 * Shows the document that is active in the drive store, or a loading or error state while there is
 * none. `OpenDocument` keeps the choice of an older version and hands it to the preview, the
 * download and the version list, so that the three agree. Renaming, new versions and the trash go
 * through actions of the store, and the outcome comes back through `useDrive`. Downloads keep
 * their own state in `useSaving`.
 */
import { useEffect, useRef, useState } from 'react'
import type { DriveFile, DriveVersion } from '../../chat-core/api/driveRecords.ts'
import { notSavedText } from '../../chat-core/documents/saving.ts'
import { downloadDriveFile } from '../../chat-core/drive/content.ts'
import { driveFileName, isDriveFileProcessing } from '../../chat-core/drive/files.ts'
import { hasPermission } from '../../chat-core/drive/spaces.ts'
import { formatDayAndClock } from '../../chat-core/text/dates.ts'
import { fileTypeLabel, formatFileSize } from '../../chat-core/text/fileTypes.ts'
import { DocumentPreview } from '../documents/DocumentPreview.tsx'
import {
  BackHeader, EmptyText, ErrorLine, LabelValueRow, LiveText, Over, PillButton, PrimaryPillButton, PromptDialog, Row,
  SectionHeader, StatusPill, Text, useFocusKept,
} from '../kit/index.ts'
import { pickFile } from '../pickFiles.ts'
import { useDrive, useStores } from '../stores.tsx'
import { useToday } from '../useToday.ts'
import { DocumentAccess, GrantDocumentAccessDialog } from './DocumentAccess.tsx'
import { DocumentVersionRow } from './DocumentVersionRow.tsx'
import styles from './document.module.css'

/** The document that is open in Files: what is in it, what is known of it, and what can be done with it. */
export function DocumentScreen() {
  const { drive } = useStores()
  const file = useDrive(state => state.active)
  const isLoading = useDrive(state => state.loadingFile)
  const screen = useRef<HTMLElement>(null)
  useFocusKept(screen)
  // Read from the store without subscribing: it is an action to call, not a value to draw.
  const close = drive.getState().closeFile
  return (
    <Over ref={screen} className={styles.screen} onClose={close}>
      {file ? <OpenDocument file={file} /> : <NoDocument isLoading={isLoading} />}
    </Over>
  )
}

/**
 * Stands in whenever there is no active file. If nothing is loading and the store has no error
 * text either, the document is said to be unavailable, so the screen isn't left blank.
 */
function NoDocument({ isLoading }: { isLoading: boolean }) {
  const { drive } = useStores()
  // Kept in the store apart from the file itself, so a document that failed to load can still be
  // asked for again. Without an id the retry does nothing.
  const fileId = useDrive(state => state.activeId)
  const error = useDrive(state => state.fileError)
  return (
    <>
      <BackHeader title="Dokument" onBack={drive.getState().closeFile} />
      {isLoading ? <EmptyText text="" loading /> : (
        <ErrorLine
          inset
          text={error ?? 'Dokumentet er ikke tilgjengelig for deg.'}
          onRetry={() => fileId && void drive.getState().openFile(fileId)}
        />
      )}
    </>
  )
}

function OpenDocument({ file }: { file: DriveFile }) {
  const today = useToday()
  const { drive } = useStores()
  const versions = useDrive(state => state.versions)
  const [isRenaming, setRenaming] = useState(false)
  const [isGranting, setGranting] = useState(false)
  // `beside` notes which version was current when the choice was made, and the choice holds only
  // as long as that is so. With 'c' current, pressing 'a' stores { beside: 'c', versionId: 'a' }
  // and shows 'a'. When an upload makes 'd' current, 'c' no longer matches, `version` becomes
  // undefined and the preview goes to the current one, with no effect needed to reset the state.
  const [chosen, setChosen] = useState<{ beside?: string | null; versionId: string } | null>(null)
  const { file_id: fileId, current_version_id: current } = file
  // `loadVersions` takes no id, yet `fileId` has to be among the dependencies: this component can
  // stay mounted while another document opens, and the list would otherwise remain that of the
  // former one.
  useEffect(() => void drive.getState().loadVersions(), [drive, fileId])
  // Once there is a new version, the person wants to see that one.
  const version = chosen && chosen.beside === current && chosen.versionId !== current
    ? versions.find(one => one.version_id === chosen.versionId)
    : undefined

  const rename = () => {
    // What went wrong before has nothing to do with it.
    drive.getState().dismissError()
    setRenaming(true)
  }
  const isTrashed = file.status === 'trashed'
  // Empty parts are filtered out before joining, so a document without a known size leaves no
  // separator with nothing beside it.
  const about = [
    fileTypeLabel(file.mime_type, file.filename),
    formatFileSize(file.byte_size),
    formatDayAndClock(file.updated_at, today),
  ]
  return (
    <>
      <BackHeader
        title={driveFileName(file)}
        subtitle={about.filter(Boolean).join(' · ')}
        onBack={drive.getState().closeFile}
        right={isTrashed
          ? <StatusPill label="I papirkurven" tone="bad" />
          : isDriveFileProcessing(file) && <StatusPill label="Behandles" />}
      />
      <LiveText hidden text={isTrashed ? 'Dokumentet ligger i papirkurven' : ''} />
      <div className={styles.body}>
        <div className={styles.preview}>
          <div className={styles.picture}><DocumentPreview file={file} version={version} /></div>
          {version && !isTrashed && (
            <div className={styles.older}>
              <Text size="secondary" lines={1}>Du ser v{version.version_no} · {version.filename}</Text>
              <PillButton icon="refresh" label="Vis gjeldende" onPress={() => setChosen(null)} />
            </div>
          )}
        </div>
        <div className={styles.panel}>
          <Actions file={file} version={version} onRename={rename} />
          <About file={file} />
          <Versions
            file={file}
            shown={version?.version_id ?? current}
            onChoose={versionId => setChosen({ beside: current, versionId })}
          />
          {hasPermission(file, 'share') && <DocumentAccess fileId={fileId} onGrant={() => setGranting(true)} />}
          {hasPermission(file, 'delete') && !isTrashed && <Trash />}
        </div>
      </div>
      {isGranting && <GrantDocumentAccessDialog onClose={() => setGranting(false)} />}
      {isRenaming && <RenameDialog title={file.title ?? ''} onClose={() => setRenaming(false)} />}
    </>
  )
}

/**
 * The trash decides first, then the permissions. In the trash there is only restoring, for those
 * with `delete`. Outside it anyone who sees the document can download, and `write` adds new
 * versions and renaming. There is one line for errors, where one from the store goes before one
 * from the download.
 */
function Actions({ file, version, onRename }: { file: DriveFile; version?: DriveVersion; onRename: () => void }) {
  const { drive } = useStores()
  const busy = useDrive(state => state.busy)
  const isUploading = useDrive(state => state.upload !== null)
  const actionError = useDrive(state => state.actionError)
  const { save, isSaving, error } = useSaving(file, version)
  const isTrashed = file.status === 'trashed'

  // The file dialog can stay open for long, and the store's `addVersion` is told only the file,
  // not the document. So the id from the time of the press is compared with the open one after the
  // wait; on a mismatch, or when nothing was picked, nothing is uploaded.
  async function addVersion() {
    const picked = await pickFile('')
    // Another document may have opened meanwhile.
    if (picked && drive.getState().activeId === file.file_id) await drive.getState().addVersion(picked)
  }

  return (
    <>
      <Row wrap gap="sm">
        {!isTrashed && (
          <PrimaryPillButton
            label={isSaving ? 'Lagrer …' : version ? `Last ned v${version.version_no}` : 'Last ned'}
            disabled={isSaving}
            onPress={() => void save()}
          />
        )}
        {isTrashed && hasPermission(file, 'delete') && (
          <PrimaryPillButton label="Gjenopprett" busy={busy} onPress={() => void drive.getState().setTrashedState(false)} />
        )}
        {!isTrashed && hasPermission(file, 'write') && (
          <>
            <PillButton
              icon="attach"
              label={isUploading ? 'Laster opp …' : 'Ny versjon'}
              disabled={busy || isUploading}
              onPress={() => void addVersion()}
            />
            <PillButton icon="compose" label="Gi nytt navn" disabled={busy} onPress={onRename} />
          </>
        )}
      </Row>
      <ErrorLine text={actionError ?? error} />
    </>
  )
}

/** Puts the version that is shown into the folder for downloads. */
function useSaving(file: DriveFile, version: DriveVersion | undefined) {
  const stores = useStores()
  // Null means that nothing is going on, an entry without an error that a download is running, and
  // one with an error that it failed. `of` is the version that was current at the start.
  const [state, setState] = useState<{ of?: string | null; error: string | null } | null>(null)
  const { file_id: fileId, current_version_id: current } = file
  async function save() {
    setState({ of: current, error: null })
    // An older version may lack a type of its own and then borrows that of the file. The default
    // steps in for undefined only; a null would be passed on.
    const { filename, mime_type = file.mime_type } = version ?? file
    // The version is named even when it is the current one, and comes from the same render as the
    // button, so the file saved is the one that was on screen at the press.
    const saved = downloadDriveFile(stores, fileId, { filename, mime_type }, { versionId: version?.version_id ?? current })
    // Turns a rejection into state. As both outcomes of the promise end in `setState`, the button
    // doesn't stay on 'Lagrer …' after a failure.
    const failed = (error: unknown) => ({ of: current, error: notSavedText(error, 'Kunne ikke laste ned dokumentet.') })
    setState(await saved.then(() => null, failed))
  }
  // An error is shown only beside the version it arose with: one noted for 'c' disappears when 'd'
  // becomes current. A running download isn't compared that way, so the button stays disabled
  // until it has ended.
  return { save, isSaving: state !== null && !state.error, error: state && state.of === current ? state.error : null }
}

function RenameDialog({ title, onClose }: { title: string; onClose: () => void }) {
  const { drive } = useStores()
  const busy = useDrive(state => state.busy)
  // The same field that `Actions` shows under its buttons, which is why it is cleared before this
  // dialog opens.
  const error = useDrive(state => state.actionError)
  // Closes only when the store reports success; otherwise the dialog stays, with the error in it.
  const rename = async (text: string) => {
    if (await drive.getState().rename(text)) onClose()
  }
  return (
    <PromptDialog
      title="Gi nytt navn"
      label="Tittel"
      confirm="Lagre"
      initial={title}
      busy={busy}
      error={error}
      onSubmit={text => void rename(text)}
      onClose={onClose}
    />
  )
}

/**
 * Describes the file as it is now, also while an older version is in the preview.
 */
function About({ file }: { file: DriveFile }) {
  const today = useToday()
  // The name is looked up in the version list, so its row is missing until that list has loaded
  // and stays away if the current version isn't in it.
  const author = useDrive(state => state.versions.find(one => one.version_id === file.current_version_id)?.created_by)
  const { version_no: version, processing_status: processing } = file
  return (
    <section>
      <SectionHeader label="Om dokumentet" />
      <div className={styles.box}>
        <LabelValueRow label="Filnavn" value={file.filename} />
        <LabelValueRow label="Type" value={fileTypeLabel(file.mime_type, file.filename)} />
        <LabelValueRow label="Størrelse" value={formatFileSize(file.byte_size) || '—'} />
        {version && version > 1 && <LabelValueRow label="Versjon" value={`v${version}`} />}
        {author && <LabelValueRow label="Lastet opp av" value={author} />}
        <LabelValueRow label="Endret" value={formatDayAndClock(file.updated_at, today) || '—'} />
        {isDriveFileProcessing(file) && (
          <LabelValueRow label="Behandling" value={`${processing || 'pågår'} · originalen kan brukes`} />
        )}
      </div>
    </section>
  )
}

/**
 * `shown` is the version in the preview, which need not be the current one. Pressing the current
 * one works as a way back, since `OpenDocument` ignores a choice equal to it.
 */
function Versions({ file, shown, onChoose }: {
  file: DriveFile
  shown?: string | null
  onChoose: (versionId: string) => void
}) {
  const versions = useDrive(state => state.versions)
  const isLoading = useDrive(state => state.loadingVersions)
  const error = useDrive(state => state.versionsError)
  // A single version has nothing to be compared with: its row can't be pressed and the heading has
  // no count. With three the heading reads 'Versjoner · 3' and each row can be pressed.
  const hasSeveral = versions.length > 1
  return (
    <section>
      <SectionHeader label={hasSeveral ? `Versjoner · ${versions.length}` : 'Versjoner'} />
      <ErrorLine text={error} />
      {versions.length === 0 && !error && <EmptyText text="Ingen tidligere versjoner." loading={isLoading} />}
      {versions.map(version => (
        <DocumentVersionRow
          key={version.version_id}
          version={version}
          current={version.version_id === file.current_version_id}
          shown={version.version_id === shown}
          onPress={hasSeveral ? () => onChoose(version.version_id) : undefined}
        />
      ))}
    </section>
  )
}

/**
 * Acts at once, without asking. `OpenDocument` shows it only with the `delete` permission and
 * outside the trash; when the file's status turns to trashed it goes away, and `Actions` offers
 * restoring under the same permission.
 */
function Trash() {
  const { drive } = useStores()
  const busy = useDrive(state => state.busy)
  return (
    <div className={styles.trash}>
      <PillButton
        icon="delete"
        tone="danger"
        label="Legg i papirkurv"
        disabled={busy}
        onPress={() => void drive.getState().setTrashedState(true)}
      />
      <Text as="p" size="meta" tone="muted">
        Dokumentet blir liggende i papirkurven, og du kan hente det tilbake herfra.
      </Text>
    </div>
  )
}
