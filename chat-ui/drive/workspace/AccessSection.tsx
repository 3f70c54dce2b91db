import { useEffect, useRef } from 'react'
import { useStore } from 'zustand'
import type { DriveFile } from '../../../chat-core/api/driveRecords.ts'
import { driveRoleLabel } from '../../../chat-core/drive/spaces.ts'
import { formatEndDay } from '../../../chat-core/text/dates.ts'
import { initialsFor } from '../../../chat-core/text/names.ts'
import { ErrorLine, IconButton, PillButton, SectionHeader, Text, useFocusKept } from '../../kit/index.ts'
import { useDrive, useStores } from '../../stores.tsx'
import { useToday } from '../../useToday.ts'
import styles from './inspector.module.css'
import type { RunFileVerb } from './useFileVerb.ts'

/** Who has access to a document beside the people of its room. */
export function AccessSection({ file, runVerb }: { file: DriveFile; runVerb: RunFileVerb }) {
  const { driveGrants } = useStores()
  const { targetId, grants, loading, error, isUnknown, busy, load, remove } = useStore(driveGrants)
  const today = useToday()
  const { file_id: fileId, revision } = file
  // While an open document lies over the list, access is shown and given for that one.
  const isCovered = useDrive(state => state.activeId !== null)
  useEffect(() => {
    if (!isCovered) void load(fileId)
  }, [load, fileId, revision, isCovered])
  const section = useRef<HTMLElement>(null)
  useFocusKept(section)
  const isHere = targetId === fileId
  return (
    <section ref={section} className={styles.access}>
      <SectionHeader
        label="Tilgang"
        action={<PillButton icon="invite" label="Gi tilgang" disabled={busy} onPress={() => runVerb('grant', [fileId])} />}
      />
      {isHere && <ErrorLine text={error} onRetry={isUnknown ? () => void load(fileId) : undefined} />}
      {isHere && !loading && !error && !isUnknown && grants.length === 0 && (
        <Text as="p" size="secondary" tone="muted">Ingen egne tilganger. Rommets medlemmer ser dokumentet.</Text>
      )}
      {isHere && loading && grants.length === 0 && <Text as="p" size="secondary" tone="muted">Henter …</Text>}
      <div role="list">
        {isHere && grants.map(({ grant_id: id, principal_label: label, principal_type: type, role, expires_at: end }) => (
          <div key={id} role="listitem" className={styles.grant}>
            <span className={styles.initials} aria-hidden>{initialsFor(label ?? '')}</span>
            <span className={styles.words}>
              <Text as="div" size="secondary" weight="500" lines={1}>{label}</Text>
              <Text as="div" size="meta" tone="muted" lines={1}>
                {[type === 'group' && 'Gruppe', driveRoleLabel(role), end && `til ${formatEndDay(end, today)}`].filter(Boolean).join(' · ')}
              </Text>
            </span>
            <IconButton
              icon="close"
              label={`Fjern tilgangen for ${label ?? ''}`}
              size={28}
              iconSize={13}
              disabled={busy}
              onPress={() => void remove(id)}
            />
          </div>
        ))}
      </div>
    </section>
  )
}
