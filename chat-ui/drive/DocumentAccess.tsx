/*
 * Lists who has their own access to one document and holds the dialog that gives it to one more
 * person. Both work on the same `driveGrants` store: the section loads the grants of its `fileId`,
 * while the dialog is given no id and relies on the target that the store already has. The section
 * must therefore have loaded its document before the dialog is used. They share the store's error
 * too, so what fails in the dialog can also show in the section.
 */
import { useEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { driveRoleLabel } from '../../chat-core/drive/spaces.ts'
import { formatEndDay } from '../../chat-core/text/dates.ts'
import { DialogForm, EmptyText, ErrorLine, PillButton, SectionHeader, Sheet, Text, useFocusKept } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import { useToday } from '../useToday.ts'
import { GrantFields, noAccess } from './GrantFields.tsx'
import { GrantRow } from './GrantRow.tsx'

/** Who has access to a document beside the people of its room. For those who may change it. */
export function DocumentAccess({ fileId, onGrant }: { fileId: string; onGrant: () => void }) {
  const { driveGrants } = useStores()
  // `isUnknown` brings the retry button and, like an error, holds back the empty text, so that a
  // list that couldn't be read isn't taken for one without grants.
  const { grants, loading, error, isUnknown, busy, load, remove } = useStore(driveGrants)
  const today = useToday()
  // `void` keeps the promise from being returned, as React would take a returned value for the
  // cleanup of the effect.
  useEffect(() => void load(fileId), [load, fileId])
  const section = useRef<HTMLElement>(null)
  useFocusKept(section)
  return (
    <section ref={section}>
      <SectionHeader
        label="Tilgang"
        action={<PillButton icon="invite" label="Gi tilgang" disabled={busy} onPress={onGrant} />}
      />
      <ErrorLine text={error} onRetry={isUnknown ? () => void load(fileId) : undefined} />
      {grants.length === 0 && !error && !isUnknown && (
        <EmptyText text="Ingen egne tilganger. Rommets medlemmer ser dokumentet." loading={loading} />
      )}
      <div role="list">
        {grants.map(grant => (
          <GrantRow
            key={grant.grant_id}
            grant={grant}
            about={[
              grant.principal_type === 'group' ? 'Gruppe' : 'Person',
              driveRoleLabel(grant.role),
              grant.expires_at && `utløper ${formatEndDay(grant.expires_at, today)}`,
            ]}
            busy={busy}
            onRemove={grantId => void remove(grantId)}
          />
        ))}
      </div>
    </section>
  )
}

/** Gives somebody access to the document whose access was loaded last. */
export function GrantDocumentAccessDialog({ onGranted, onClose }: {
  onGranted?: (email: string) => void
  onClose: () => void
}) {
  const { driveGrants } = useStores()
  const { targetId, error, busy, add, load } = useStore(driveGrants)
  const [access, setAccess] = useState(noAccess)
  // The trimmed address decides whether the form can be confirmed and is also what is sent, so one
  // of nothing but spaces counts as empty.
  const email = access.email.trim()
  const close = () => {
    onClose()
    // What was wrong with the address is no longer of interest.
    if (error && targetId) void load(targetId)
  }
  // When `add` doesn't succeed, the dialog stays open with what was typed, and the store's error
  // shows in the form.
  const grant = async () => {
    if (!(await add({ principal_type: 'user', email, role: access.role }))) return
    onGranted?.(email)
    onClose()
  }
  return (
    <Sheet dialog role="dialog" title="Gi tilgang" accessibilityLabel="Gi tilgang til dokumentet" onClose={close}>
      <DialogForm
        confirm="Gi tilgang"
        busy={busy}
        disabled={!email}
        error={error}
        onConfirm={() => void grant()}
        onClose={close}
      >
        <GrantFields autoFocus value={access} onChange={setAccess} />
        <Text as="p" size="meta" tone="muted">
          Gjelder kolleger som allerede har tilgang i Zelto. Eksterne deltakere får verifisert invitasjon senere, i datarommet.
        </Text>
      </DialogForm>
    </Sheet>
  )
}
