import { useRef, useState } from 'react'
import type { InboxAction, InboxDocument } from '../../chat-core/api/documentInbox.ts'
import { PillButton, PrimaryPillButton, SectionHeader, Text, TextArea, useKeys } from '../kit/index.ts'
import { useInbox, useStores } from '../stores.tsx'
import styles from './inbox.module.css'

/** What a person can do with a document that waits for one. */
export function Handling({ document }: { document: InboxDocument }) {
  const { documentInbox } = useStores()
  const detail = useInbox(state => state.detail)
  const isBusy = useInbox(state => state.busy !== null)
  const note = useInbox(state => state.note)
  const [asking, setAsking] = useState<Exclude<InboxAction, 'retry'> | null>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  const { can_archive, can_mark_reviewed, can_retry, completion_reason, retry_reason } = detail?.actions ?? {}
  const reason = detail?.processing?.reason || document.reason
  const isArchiving = asking === 'archive'

  useKeys({
    Escape() {
      if (asking) return setAsking(null)
      // One press too many must not throw away what was written.
      if (!note || window.document.activeElement !== field.current) return false
      field.current?.closest<HTMLElement>('[tabindex]')?.focus()
    },
  })

  function confirm(action: InboxAction) {
    setAsking(null)
    void documentInbox.getState().act(action)
  }

  return (
    <section className={styles.handling}>
      <SectionHeader label="Slik brukes dokumentet" />
      {reason && <Text as="p">{reason}</Text>}
      {completion_reason && <Text as="p" size="meta" tone="muted">{completion_reason}</Text>}
      <TextArea
        ref={field}
        aria-label={isArchiving ? 'Begrunnelse for arkivering' : 'Notat om behandlingen'}
        placeholder={isArchiving ? 'Begrunnelse for arkivering' : 'Notat om behandlingen (valgfritt)'}
        maxLength={500}
        value={note}
        onChange={documentInbox.getState().write}
      />
      <Text as="p" size="secondary" tone="muted">
        Registrerer gjennomgangen med deg som ansvarlig. Bokføring og betaling skjer i egne arbeidsflyter.
      </Text>
      <div role="status">
        {asking && <Text as="p" weight="600">{isArchiving ? 'Arkiver uten behandling?' : 'Registrer gjennomgangen?'}</Text>}
      </div>
      <div className={styles.buttons}>
        {asking
          ? (
            <>
              <PrimaryPillButton
                key="confirm"
                label={isArchiving ? 'Ja, arkiver' : 'Ja, registrer'}
                disabled={isBusy || (isArchiving && !note.trim())}
                onPress={() => confirm(asking)}
              />
              <PillButton label="Avbryt" onPress={() => setAsking(null)} />
            </>
          )
          : (
            <>
              <PrimaryPillButton
                key="review"
                label="Marker som gjennomgått"
                disabled={can_mark_reviewed !== true || isBusy}
                onPress={() => setAsking('mark_reviewed')}
              />
              <PillButton
                label="Arkiver uten behandling"
                disabled={can_archive !== true || isBusy}
                onPress={() => {
                  setAsking('archive')
                  field.current?.focus()
                }}
              />
            </>
          )}
        <PillButton
          label="Les på nytt"
          disabled={can_retry !== true || isBusy}
          onPress={() => void documentInbox.getState().act('retry')}
        />
      </div>
      {retry_reason && <Text as="p" size="meta" tone="muted">{retry_reason}</Text>}
    </section>
  )
}
