/*
 * Shows what is known of the selection: a hint when nothing is chosen, a summary for several
 * files, and tabs for exactly one. The tab is kept in local state, but the workspace store can
 * turn it to the versions, and missing support for comments on the server takes that tab away.
 */
import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import type { DriveFile } from '../../../chat-core/api/driveRecords.ts'
import { selectionSummary } from '../../../chat-core/drive/verbs.ts'
import { FileTypeBadge } from '../../documents/FileTypeBadge.tsx'
import { Icon } from '../../icons/index.ts'
import { Middle, TabStrip, Text, type Tab } from '../../kit/index.ts'
import { useStores } from '../../stores.tsx'
import { ActivityTab } from './ActivityTab.tsx'
import { CommentsTab } from './CommentsTab.tsx'
import { DetailsTab } from './DetailsTab.tsx'
import styles from './inspector.module.css'
import { useSelectedFiles } from './shownList.ts'
import type { RunFileVerb } from './useFileVerb.ts'
import { VersionsTab } from './VersionsTab.tsx'

type InspectorTab = 'details' | 'activity' | 'versions' | 'comments'

/** Tells of what is chosen in the list. */
export function Inspector({ runVerb }: { runVerb: RunFileVerb }) {
  const files = useSelectedFiles()
  const [file] = files
  return (
    <aside className={styles.inspector} aria-label="Om det som er valgt">
      {files.length === 1 && file ? <OneFile file={file} runVerb={runVerb} /> : <NotOne files={files} />}
    </aside>
  )
}

function NotOne({ files }: { files: readonly DriveFile[] }) {
  if (files.length === 0) {
    return (
      <Middle>
        <Icon name="file" size={28} />
        <Text as="p" size="secondary">Klikk en fil for å se den her. Dobbeltklikk åpner den.</Text>
      </Middle>
    )
  }
  // At most three badges stand for the selection, while the summary is made from all the files.
  return (
    <Middle>
      <div className={styles.badges}>
        {files.slice(0, 3).map(file => <FileTypeBadge key={file.file_id} file={file} size={28} />)}
      </div>
      <Text as="p" weight="600" className={styles.count}>{selectionSummary(files)}</Text>
      <Text as="p" size="secondary">Handlingene i linjen over listen gjelder alle de valgte.</Text>
    </Middle>
  )
}

function OneFile({ file, runVerb }: { file: DriveFile; runVerb: RunFileVerb }) {
  const { driveWorkspace } = useStores()
  const hasComments = useComments(file.file_id)
  // OneFile has no key, so the chosen tab stays when another file is selected. CommentsTab does
  // have one and starts afresh for each file.
  const [chosen, setTab] = useState<InspectorTab>('details')
  // Only the tab shown falls back to the details. The choice is kept, so the comments return if
  // support for them does.
  const tab = chosen === 'comments' && !hasComments ? 'details' : chosen

  const asked = useStore(driveWorkspace, state => state.versionsAsked)
  const [answered, setAnswered] = useState(asked)
  // Setting state during render makes React render again at once, before the old tab is shown.
  // Storing the answered value stops this from looping, and the value has to differ for a new
  // request to be noticed.
  if (asked !== answered) {
    setAnswered(asked)
    setTab('versions')
  }

  const { comment_count: comments, version_no: version } = file
  // The badge is for files with a history: version 3 shows 3, while version 1 or none shows
  // nothing.
  const tabs: Tab<InspectorTab>[] = [
    { key: 'details', label: 'Detaljer' },
    { key: 'activity', label: 'Aktivitet' },
    { key: 'versions', label: 'Versjoner', badge: version && version > 1 ? version : undefined },
  ]
  if (hasComments) tabs.push({ key: 'comments', label: 'Kommentarer', badge: comments ?? undefined })
  return (
    <>
      <div className={styles.tabs}><TabStrip dense tabs={tabs} value={tab} onChange={setTab} /></div>
      {tab === 'details' && <DetailsTab file={file} runVerb={runVerb} />}
      {tab === 'activity' && <ActivityTab file={file} />}
      {tab === 'versions' && <VersionsTab file={file} />}
      {tab === 'comments' && <CommentsTab key={file.file_id} file={file} />}
    </>
  )
}

/** Whether the server has comments. One that hadn't is asked again now and then. */
function useComments(fileId: string): boolean {
  const { driveComments, driveSupport } = useStores()
  // Support counts as present until it is known to be false, so the tab doesn't wait for an
  // answer.
  const isOffered = useStore(driveSupport, state => state.comments !== false)
  // While comments are off, selecting another file asks again. Once they are on, the effect does
  // nothing.
  useEffect(() => {
    if (!isOffered) void driveComments.getState().reprobe(fileId)
  }, [driveComments, isOffered, fileId])
  return isOffered
}
