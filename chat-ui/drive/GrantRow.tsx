import type { DriveGrant } from '../../chat-core/api/driveRecords.ts'
import { PillButton, Text } from '../kit/index.ts'
import styles from './document.module.css'

/** Somebody who has access, and the button that ends it. */
export function GrantRow({ grant, about, busy, onRemove }: {
  grant: DriveGrant
  /** What is told of the access, such as the role. */
  about: readonly (string | false | null | undefined)[]
  busy: boolean
  onRemove: (grantId: string) => void
}) {
  const name = grant.principal_label || 'Ukjent bruker'
  return (
    <div className={styles.grant} role="listitem">
      <div className={styles.words}>
        <Text as="div" weight="600" lines={1}>{name}</Text>
        <Text as="div" size="meta" tone="muted" lines={1}>{about.filter(Boolean).join(' · ')}</Text>
      </div>
      <PillButton
        tone="danger"
        label="Fjern"
        aria-label={`Fjern tilgangen for ${name}`}
        disabled={busy}
        onPress={() => onRemove(grant.grant_id)}
      />
    </div>
  )
}
