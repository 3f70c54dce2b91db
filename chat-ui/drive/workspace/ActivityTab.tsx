import { useEffect } from 'react'
import { useStore } from 'zustand'
import type { DriveFile } from '../../../chat-core/api/driveRecords.ts'
import { driveActivityText } from '../../../chat-core/drive/activity.ts'
import { formatDayLabel } from '../../../chat-core/text/dates.ts'
import { EmptyText, ErrorLine, ScrollArea, Text } from '../../kit/index.ts'
import { useStores } from '../../stores.tsx'
import { useToday } from '../../useToday.ts'
import styles from './inspector.module.css'
import { useSettled } from './useSettled.ts'

/** What has happened with a document. */
export function ActivityTab({ file }: { file: DriveFile }) {
  const today = useToday()
  const { driveViews } = useStores()
  const { file_id: fileId, revision } = useSettled(file)
  const isHere = useStore(driveViews, state => state.activityFor === file.file_id)
  const events = useStore(driveViews, state => state.activity)
  const isLoading = useStore(driveViews, state => state.activityLoading)
  const error = useStore(driveViews, state => state.activityError)
  useEffect(() => void driveViews.getState().loadActivity(fileId), [driveViews, fileId, revision])
  return (
    <ScrollArea className={styles.body} label="Aktivitet">
      {isHere && <ErrorLine text={error} />}
      {isHere && events.map(event => (
        <div key={event.audit_id} className={styles.entry}>
          <Text as="p" size="secondary">{driveActivityText(event)}</Text>
          <Text as="p" size="meta" tone="muted">
            {[formatDayLabel(event.occurred_at, today), event.detail].filter(Boolean).join(' · ')}
          </Text>
        </div>
      ))}
      {(!isHere || events.length === 0) && !error && (
        <EmptyText text="Ingen aktivitet å vise ennå." loading={!isHere || isLoading} />
      )}
    </ScrollArea>
  )
}
