import { useEffect, useState } from 'react'
import { parseRef } from '../../chat-core/api/refs.ts'
import type { ConversationRef } from '../../chat-core/api/types.ts'
import { sameAccount } from '../../chat-core/chat/accountChange.ts'
import { buildGroupInviteLink, changeInvite, conversationInvite, type InviteStatus } from '../../chat-core/invitations/groupInvite.ts'
import { useHost } from '../host.tsx'
import { ErrorLine, SheetItem, Text } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import { useGuardedRun } from '../useGuardedRun.ts'
import styles from './dialogs.module.css'

type Change = 'create' | 'revoke'

const LOST = 'Fikk ikke svar fra Zelto, så den gamle lenken kan være ute av bruk. Lag en ny hvis noen skal inviteres.'

/** The one link that lets people into a group. It shows only right after it was made: nobody can ask for it later. */
export function InviteLink({ conversation: ref }: { conversation: ConversationRef }) {
  const { chat } = useStores()
  const { copyText, shareText } = useHost()
  const { current, setCurrent, failure } = useInviteStatus(ref)
  const [days, setDays] = useState(7)
  const [guests, setGuests] = useState<boolean | null>(null)
  const [link, setLink] = useState('')
  /** What a second press would do to the link that others already have. */
  const [armed, setArmed] = useState<Change | null>(null)
  const { busy, error, status, run } = useGuardedRun('Kunne ikke fullføre. Prøv igjen.')
  const isActive = current?.active === true
  const allowGuests = guests ?? current?.allow_guests === true

  function press(change: Change) {
    if (busy || !current) return
    if (isActive && armed !== change) return setArmed(change)
    setArmed(null)
    void run(async isCurrent => {
      const { client, session } = chat.getState()
      const { invite, outcome } = await changeInvite(client, ref, change, { seen: current, days, allowGuests })
      if (!isCurrent() || !session) return
      const { company, id: conversationId } = parseRef(ref, client.company)
      const { token } = invite
      setCurrent(invite)
      setLink(token ? buildGroupInviteLink({ baseUrl: session.baseUrl, company, conversationId, token }) : '')
      if (outcome === 'lost') throw new Error(LOST)
      if (outcome === 'outdated') {
        setArmed(change)
        return `Det er laget en ny lenke i mellomtiden. Trykk igjen for å ${change === 'revoke' ? 'trekke tilbake' : 'erstatte'} den.`
      }
      return change === 'revoke' ? 'Lenken er trukket tilbake.' : 'Invitasjonslenken er klar. Kopier eller del den nå.'
    })
  }
  const choose = (change: () => void) => () => {
    setArmed(null)
    change()
  }

  return (
    <section className={styles.section} aria-label="Inviter med lenke">
      <Text as="h3" weight="600">Inviter med lenke</Text>
      <Text as="p" size="secondary" tone="muted">
        {allowGuests
          ? 'Lenken lar også gjester fra andre selskaper bli med — de ser bare denne samtalen.'
          : 'Lenken lar personer med selskapstilgang bli med.'}
        {' En ny lenke erstatter den gamle.'}
      </Text>
      <div className={styles.choices}>
        {[1, 7, 30].map(count => (
          <SheetItem
            key={count}
            label={count === 1 ? '1 dag' : `${count} dager`}
            chosen={count === days}
            disabled={busy}
            onPress={choose(() => setDays(count))}
          />
        ))}
      </div>
      <SheetItem
        label="Tillat gjester fra andre selskaper"
        hint="Gjester kan lese og skrive i denne samtalen, men ikke se resten av selskapet"
        chosen={allowGuests}
        disabled={busy}
        onPress={choose(() => setGuests(!allowGuests))}
      />
      {isActive && <Text as="p" size="secondary" tone="muted">{activeText(current)}</Text>}
      <SheetItem
        icon="invite"
        label={createLabel({ busy, isKnown: current !== null, isArmed: armed === 'create', isActive })}
        onPress={() => press('create')}
      />
      {link && (
        <>
          <p className={styles.link}>{link}</p>
          {copyText && (
            <SheetItem
              icon="copy"
              label="Kopier gruppelenke"
              onPress={() => run(async () => {
                await copyText(link)
                return 'Gruppelenken er kopiert.'
              })}
            />
          )}
          {shareText && (
            <SheetItem
              icon="forward"
              label="Del gruppelenke"
              onPress={() => run(async () => {
                const outcome = await shareText(link)
                if (outcome === 'copied') return 'Gruppelenken er kopiert.'
                return outcome === 'shared' ? 'Gruppelenken er delt.' : undefined
              })}
            />
          )}
        </>
      )}
      {isActive && (
        <SheetItem
          icon="delete"
          danger
          label={armed === 'revoke' ? 'Bekreft: trekk tilbake lenken' : 'Trekk tilbake lenken'}
          onPress={() => press('revoke')}
        />
      )}
      {status && <Text as="p" size="secondary" tone="muted" role="status">{status}</Text>}
      <ErrorLine text={error || failure} />
    </section>
  )
}

function useInviteStatus(ref: ConversationRef) {
  const { chat } = useStores()
  const [current, setCurrent] = useState<InviteStatus | null>(null)
  const [failure, setFailure] = useState('')
  useEffect(() => {
    let isGone = false
    const isCurrent = sameAccount(chat.getState)
    conversationInvite(chat.getState().client, ref, 'status').then(
      answer => !isGone && isCurrent() && setCurrent(answer),
      () => !isGone && setFailure('Kunne ikke hente lenkestatus. Åpne samtaledetaljene igjen.'),
    )
    return () => {
      isGone = true
    }
  }, [chat, ref])
  return { current, setCurrent, failure }
}

function createLabel(state: { busy: boolean; isKnown: boolean; isArmed: boolean; isActive: boolean }): string {
  if (state.busy) return 'Venter…'
  if (!state.isKnown) return 'Henter lenkestatus…'
  if (state.isArmed) return 'Bekreft: erstatt gammel lenke'
  return state.isActive ? 'Lag ny invitasjonslenke' : 'Lag invitasjonslenke'
}

function activeText({ allow_guests, expires_at }: InviteStatus): string {
  const until = expires_at ? new Date(expires_at).toLocaleString('nb-NO', { dateStyle: 'medium', timeStyle: 'short' }) : ''
  return `Aktiv til ${until}${allow_guests ? ' · gjester tillatt' : ''}`
}
