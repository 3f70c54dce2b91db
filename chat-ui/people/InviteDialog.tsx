import { useState } from 'react'
import { environmentFor } from '../../chat-core/api/environments.ts'
import { makeRef } from '../../chat-core/api/refs.ts'
import {
  appDownloadLink, appInviteText, parseGroupInviteLink, previewOrJoinInvite, type GroupInvite, type InvitePreview,
} from '../../chat-core/invitations/groupInvite.ts'
import { leadUnlessGone } from '../../chat-core/shell/leading.ts'
import type { OverlayProps } from '../../chat-core/shell/shell.ts'
import { useHost } from '../host.tsx'
import { DialogBody, ErrorLine, PrimaryPillButton, Sheet, SheetItem, Text, TextField } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import { useGuardedRun } from '../useGuardedRun.ts'
import styles from './dialogs.module.css'

type Previewed = { invite: GroupInvite; preview: InvitePreview }

/** Shares the app with others, and leads into a group by a link that somebody has shared. */
export function InviteDialog({ link: received = '', onClose }: OverlayProps<'invite'>) {
  const stores = useStores()
  const { chat } = stores
  const { copyText, shareText } = useHost()
  const [link, setLink] = useState(received)
  const [previewed, setPreviewed] = useState<Previewed | null>(null)
  const { busy, error, status, run, clear } = useGuardedRun('Kunne ikke fullføre. Prøv igjen.')
  const close = () => !busy && onClose()

  const look = () => run(async isCurrent => {
    const invite = parseGroupInviteLink(link)
    const { client, session } = chat.getState()
    if (!session) throw new Error('Logg inn først.')
    const preview = await previewOrJoinInvite(client, invite, session.baseUrl)
    if (isCurrent()) setPreviewed({ invite, preview })
  })
  const join = ({ invite, preview }: Previewed) => run(async isCurrent => {
    const lead = leadUnlessGone(stores)
    const { client, refreshConversations, refreshInbox, session } = chat.getState()
    if (!session) throw new Error('Logg inn først.')
    const { conversation_id: id = '', guest } = await previewOrJoinInvite(client, invite, session.baseUrl, true)
    // Only the inbox knows of conversations in other companies.
    if (guest && isCurrent()) await refreshInbox()
    if (isCurrent()) await refreshConversations()
    if (!isCurrent()) return
    void lead(makeRef(invite.company, id), `Du er med i «${preview.title || 'gruppen'}».`)
    onClose()
  })

  return (
    <Sheet dialog role="dialog" title="Inviter venner" onClose={close}>
      <DialogBody>
        <Text as="h3" weight="600">Samtaler starter med en invitasjon</Text>
        <Text as="p" size="secondary" tone="muted">
          Del Zelto Chat med venner og kollegaer. Mottakeren laster ned appen og logger inn med Zelto-kontoen sin.
        </Text>
        <p className={styles.link}>{appDownloadLink}</p>
        {shareText && (
          <SheetItem
            icon="forward"
            label="Del invitasjon"
            onPress={() => run(async () => {
              const outcome = await shareText(appInviteText)
              if (outcome === 'copied') return 'Invitasjonen er kopiert.'
              return outcome === 'shared' ? 'Invitasjonen er delt.' : undefined
            })}
          />
        )}
        {copyText && (
          <SheetItem
            icon="copy"
            label="Kopier applenke"
            onPress={() => run(async () => {
              await copyText(appDownloadLink)
              return 'Applenken er kopiert.'
            })}
          />
        )}
        <hr className={styles.divider} />
        <form
          onSubmit={event => {
            event.preventDefault()
            void (previewed ? join(previewed) : look())
          }}
        >
          <Text as="h3" weight="600">Har du fått en gruppelenke?</Text>
          <Text as="p" size="secondary" tone="muted">
            Lim inn lenken for å se gruppen før du blir med. Du må ha tilgang til selskapet, eller en lenke som tillater
            gjester. Nye brukere må få en Zelto-konto fra en administrator.
          </Text>
          <TextField
            className={styles.field}
            aria-label="Invitasjonslenke"
            placeholder="Lim inn gruppelenken"
            autoCapitalize="off"
            autoCorrect="off"
            spellCheck={false}
            readOnly={busy}
            value={link}
            onChange={text => {
              setLink(text)
              setPreviewed(null)
              clear()
            }}
          />
          {previewed && <PreviewCard {...previewed} />}
          <PrimaryPillButton
            type="submit"
            className={styles.submit}
            label={busy ? 'Venter…' : joinLabel(previewed?.preview)}
            disabled={busy || !link.trim()}
          />
        </form>
        {status && <Text as="p" size="secondary" tone="muted" role="status">{status}</Text>}
        <ErrorLine text={error} />
        <SheetItem label="Lukk" onPress={close} />
      </DialogBody>
    </Sheet>
  )
}

function joinLabel(preview: InvitePreview | undefined): string {
  if (!preview) return 'Vis invitasjon'
  return preview.already_member ? 'Åpne gruppen' : 'Bli med i gruppen'
}

function PreviewCard({ invite, preview }: Previewed) {
  const { guest, host_company: host, member_count: members = 0, title } = preview
  return (
    <div className={styles.card}>
      <Text as="div" weight="600">{title}</Text>
      <Text as="div" size="secondary" tone="muted">
        {members} deltakere · {environmentFor(invite.baseUrl)?.label}
      </Text>
      {guest && (
        <Text as="p" size="secondary">
          Du blir med som gjest hos {host?.name || 'selskapet'}. Du ser bare denne samtalen.
        </Text>
      )}
      <Text as="p" size="secondary">Når du blir med, får du tilgang til samtalehistorikken.</Text>
    </div>
  )
}
