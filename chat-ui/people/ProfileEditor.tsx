import { useState } from 'react'
import { cardFields, cardFormOf, saveCard, type CardForm } from '../../chat-core/profile/cardEdit.ts'
import {
  DialogBody, EmptyText, ErrorLine, PillButton, PrimaryPillButton, Row, Sheet, Text, TextField,
} from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import { useGuardedRun } from '../useGuardedRun.ts'
import { useContact } from './useContact.ts'

/**
 * A `type` marks text that isn't prose: such fields get neither capital letters nor spell
 * checking.
 */
type Field = { label: string; placeholder: string; maxLength: number; type?: 'tel' | 'url' }

/**
 * Keyed by `cardFields`, so a field added there doesn't compile until it has its texts here. The
 * order on screen is that of `cardFields`, not of this object.
 */
const fields: Record<(typeof cardFields)[number], Field> = {
  display_name: { label: 'Navn', placeholder: 'Kari Nordmann', maxLength: 200 },
  job_title: { label: 'Stilling', placeholder: 'Logistikksjef', maxLength: 200 },
  department: { label: 'Avdeling', placeholder: 'Lager', maxLength: 200 },
  location: { label: 'Sted', placeholder: 'Oslo', maxLength: 200 },
  phone: { label: 'Telefon', placeholder: '+47 000 00 000', maxLength: 40, type: 'tel' },
  linkedin: { label: 'LinkedIn', placeholder: 'linkedin.com/in/…', maxLength: 300, type: 'url' },
  website: { label: 'Nettside', placeholder: 'https://', maxLength: 300, type: 'url' },
}

/** Changes what my colleagues see of me, and shows my card again afterwards. */
export function ProfileEditor({ email }: { email: string }) {
  const { chat, profile, shell } = useStores()
  const { contact, failure } = useContact(email)
  // Holds only the fields that were typed in. A cleared field stays here as an empty string and so
  // still overrides the loaded value.
  const [changes, setChanges] = useState<Partial<CardForm>>({})
  const { busy, error, run } = useGuardedRun('Kunne ikke lagre. Prøv igjen.')
  // Falsy until the contact is loaded, which keeps the fields hidden and the save button disabled.
  // Changes are spread last so that they win.
  const form = contact && { ...cardFormOf(contact), ...changes }
  const showCard = () => shell.getState().show({ kind: 'contactCard', email })
  // Leaving is refused while a save runs.
  const leave = () => !busy && showCard()
  const save = () => run(async isCurrent => {
    await saveCard(profile, chat.getState().client, email, changes)
    // Shows the card only after the save has succeeded, and only if this run is still the current
    // one. A failure leaves the form open with what was typed.
    if (isCurrent()) showCard()
  })
  return (
    <Sheet dialog role="dialog" title="Min profil" onClose={leave}>
      <form
        // What can't be opened is left out of the card, and the browser needn't complain of it.
        noValidate
        onSubmit={event => {
          // Without this the browser would submit the form itself and load a page. Pressing Enter
          // in a field comes this way too.
          event.preventDefault()
          void save()
        }}
      >
        <DialogBody>
          <Text as="p" size="secondary" tone="muted">
            {email} · det kollegaene dine ser når de åpner navnet ditt.
          </Text>
          {!form && (failure ? <ErrorLine text={failure} /> : <EmptyText text="" loading />)}
          {form && cardFields.map(field => (
            <TextField
              key={field}
              {...fields[field]}
              autoCapitalize={fields[field].type ? 'off' : 'sentences'}
              spellCheck={!fields[field].type}
              readOnly={busy}
              value={form[field]}
              onChange={text => setChanges({ ...changes, [field]: text })}
            />
          ))}
          <ErrorLine text={error} />
          <Row gap="sm" justify="flex-end">
            <PillButton label="Avbryt" disabled={busy} onPress={leave} />
            <PrimaryPillButton
              type="submit"
              label={busy ? 'Lagrer…' : 'Lagre'}
              aria-label="Lagre profilen"
              disabled={busy || !form}
            />
          </Row>
        </DialogBody>
      </form>
    </Sheet>
  )
}
