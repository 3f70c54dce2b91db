/*
 * Lists the versions of one document and lets a person with write access make an older one
 * current. useVersions fetches the list and keeps the answer together with the id of the file it
 * belongs to, so that the tab can tell loading, failure and a list for this file apart. Promoting
 * goes through the driveViews store. The list is fetched anew when the file's version number
 * changes.
 */
import { useEffect, useState } from 'react'
import { listVersions } from '../../../chat-core/api/drive.ts'
import type { DriveFile, DriveVersion } from '../../../chat-core/api/driveRecords.ts'
import { hasPermission } from '../../../chat-core/drive/spaces.ts'
import { formatDayLabel } from '../../../chat-core/text/dates.ts'
import { formatFileSize } from '../../../chat-core/text/fileTypes.ts'
import { classes, EmptyText, ErrorLine, PillButton, Row, ScrollArea, StatusPill, Text } from '../../kit/index.ts'
import { useDrive, useStores } from '../../stores.tsx'
import { useToday } from '../../useToday.ts'
import styles from './inspector.module.css'
import { useSettled } from './useSettled.ts'

/** The versions of a document; an older one can become the current one again. */
export function VersionsTab({ file }: { file: DriveFile }) {
  const today = useToday()
  const { driveViews } = useStores()
  const busy = useDrive(state => state.busy)
  // Neither versions nor a failure means that the answer is still awaited, and the loading text is
  // shown.
  const { versions, hasFailed } = useVersions(file)
  // The revision is the one of the file as drawn, and goes along with the file id and version id
  // when a version is promoted.
  const { file_id: fileId, current_version_id: current, revision } = file
  return (
    <ScrollArea className={styles.body} label="Versjoner">
      {hasFailed && <ErrorLine text="Kunne ikke hente versjonene." />}
      {!versions && !hasFailed && <EmptyText text="" loading />}
      {versions?.map(version => {
        // The line of details leaves out whatever is empty, so a missing author doesn't leave a
        // loose separator.
        const { version_id: id, version_no: number, filename, created_by: author, created_at: at, byte_size: size } = version
        // Compared with the document's own record, not with the place in the list, so an older
        // version can be the current one. That version gets the label and no button.
        const isCurrent = id === current
        return (
          <div key={id} className={classes(styles.version, isCurrent && styles.current)}>
            <Row gap="sm" justify="space-between">
              <Text size="secondary" weight="500" lines={1}>v{number} · {filename}</Text>
              {isCurrent && <StatusPill label="Gjeldende" tone="accent" />}
            </Row>
            <Text as="p" size="meta" tone="muted">
              {[author, formatDayLabel(at, today), formatFileSize(size)].filter(Boolean).join(' · ')}
            </Text>
            {!isCurrent && hasPermission(file, 'write') && (
              <PillButton
                icon="unarchive"
                label="Gjør gjeldende"
                accessibilityLabel={`Gjør v${number} gjeldende`}
                small
                disabled={busy}
                onPress={() => void driveViews.getState().promoteVersion(fileId, id, revision)}
              />
            )}
          </div>
        )
      })}
    </ScrollArea>
  )
}

/**
 * Returns one of three states: no versions and no failure while waiting, a failure, or the list.
 * An empty list counts as an answer, since only undefined stands for a failure.
 */
function useVersions(file: DriveFile): { versions?: readonly DriveVersion[]; hasFailed: boolean } {
  const { chat } = useStores()
  // The version number isn't used in the request. It is there as a dependency of the effect, so
  // that a new version triggers another fetch.
  const { file_id: fileId, version_no: newest } = useSettled(file)
  const [answer, setAnswer] = useState<{ fileId: string; versions?: readonly DriveVersion[] } | null>(null)
  useEffect(() => {
    // Belongs to this one run of the effect. The cleanup turns it off, so a slow answer for an
    // earlier file or version can't overwrite a later one.
    let isWanted = true
    const load = async () => {
      // A failed request becomes undefined and is stored like an answer. Without that, the tab
      // would go on loading forever.
      const versions = await listVersions(chat.getState().client, fileId).catch(() => undefined)
      if (isWanted) setAnswer({ fileId, versions })
    }
    void load()
    return () => {
      isWanted = false
    }
  }, [chat, fileId, newest])
  // An answer for another file is ignored. Going from document A to B gives null until B has
  // answered, so A's versions or its failure are never shown under B. A refetch for the same file
  // keeps the old list on screen meanwhile.
  const own = answer?.fileId === file.file_id ? answer : null
  return { versions: own?.versions, hasFailed: own !== null && !own.versions }
}
