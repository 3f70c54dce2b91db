import { useEffect, useRef, useState } from 'react'
import { makeRef } from '../../chat-core/api/refs.ts'
import {
  companyExistsConflict, createWorkspaceCompany, formatOrgNumber, isOrgNumber, lookupOrganisation, orgNumberDigits,
  workspaceCreateErrorText, type OrganisationLookup,
} from '../../chat-core/api/companies.ts'
import { sameAccount } from '../../chat-core/chat/accountChange.ts'
import { samePlace } from '../../chat-core/shell/leading.ts'
import { DialogBody, ErrorLine, PrimaryPillButton, Sheet, SheetItem, Text, TextField } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import styles from './dialogs.module.css'

/** Puts a firm on the workspace, from the number that it has in the national register. */
export function CreateCompanyDialog({ onClose }: { onClose: () => void }) {
  const { chat, composer, shell } = useStores()
  const [text, setText] = useState('')
  const [creating, setCreating] = useState(false)
  const isCreating = useRef(false)
  const number = orgNumberDigits(text)
  const { firm, error, looking, setAnswer } = useLookup(number)
  const close = () => !creating && onClose()

  /** Opens the company that I belong to, or makes it first. */
  async function enter(found: OrganisationLookup): Promise<void> {
    if (isCreating.current) return
    isCreating.current = true
    setCreating(!found.exists)
    setAnswer({ number, firm: found })
    const isCurrent = sameAccount(chat.getState)
    const isThere = samePlace({ chat, composer, shell })
    try {
      const made = found.exists ? null : await createWorkspaceCompany(chat.getState().client, number)
      if (!isCurrent()) return
      await chat.getState().refreshCompanies()
      if (!isCurrent()) return
      // The company may not have the section that is open, and lead away from it.
      const isWaiting = isThere()
      await chat.getState().selectCompany(made?.company_slug ?? found.company_slug!)
      if (made) await chat.getState().refreshConversations()
      if (!isCurrent()) return
      onClose()
      if (made && isWaiting) void chat.getState().openConversation(makeRef(made.company_slug, made.general_conversation_id))
    } catch (failure) {
      const conflict = companyExistsConflict(failure)
      if (!conflict) return setAnswer({ number, firm: found, error: workspaceCreateErrorText(failure) })
      const { company_slug: slug, member } = conflict
      setAnswer({ number, firm: { ...found, exists: true, member, company_slug: slug || found.company_slug } })
    } finally {
      isCreating.current = false
      setCreating(false)
    }
  }

  const canEnter = firm && (!firm.exists || (firm.member && firm.company_slug))
  return (
    <Sheet dialog role="dialog" title="Opprett firma" onClose={close}>
      <DialogBody>
        <Text as="h3" size="sectionTitle">Firmaet ditt på Zelto</Text>
        <Text as="p" size="secondary" tone="muted">
          Skriv inn organisasjonsnummeret, så henter vi navn og adresse fra Brønnøysundregistrene. Du blir
          administrator, og firmaet får kanalene «Generelt» og «Zuriruruz» med en gang.
        </Text>
        <TextField
          label="Organisasjonsnummer"
          hint={number && !isOrgNumber(number) ? 'Ni siffer — mellomrom er greit.' : undefined}
          placeholder="123 456 789"
          inputMode="numeric"
          autoCapitalize="off"
          autoCorrect="off"
          spellCheck={false}
          readOnly={creating}
          autoFocus
          value={text}
          onChange={typed => setText(typed.length > LONGEST_NUMBER ? orgNumberDigits(typed).slice(0, LONGEST_NUMBER) : typed)}
        />
        <div role="status" className={styles.found}>
          {looking && <Text as="p" size="secondary" tone="muted">Slår opp {formatOrgNumber(number)}…</Text>}
          {firm && <Firm firm={firm} />}
        </div>
        {canEnter && (
          <PrimaryPillButton
            className={styles.submit}
            label={creating ? 'Oppretter…' : `${firm.exists ? 'Åpne' : 'Opprett'} ${firm.name}`}
            disabled={creating}
            onPress={() => void enter(firm)}
          />
        )}
        <ErrorLine text={error} />
        <SheetItem label="Lukk" onPress={close} />
      </DialogBody>
    </Sheet>
  )
}

/** Nine digits in groups of three. */
const LONGEST_NUMBER = 11

/** What came of a number: the firm, or why there is none. */
type Answer = { number: string; firm?: OrganisationLookup; error?: string }

/** Asks the register as soon as the number is whole. An answer counts for its own number alone. */
function useLookup(number: string) {
  const { chat } = useStores()
  const [answer, setAnswer] = useState<Answer>({ number: '' })
  useEffect(() => {
    if (!isOrgNumber(number)) return
    const left = new AbortController()
    const isCurrent = sameAccount(chat.getState)
    lookupOrganisation(chat.getState().client, number, left.signal)
      .then(firm => ({ number, firm }), (failure: unknown) => ({ number, error: workspaceCreateErrorText(failure) }))
      .then(found => {
        if (!left.signal.aborted && isCurrent()) setAnswer(found)
      })
    return () => left.abort()
  }, [chat, number])
  const isAnswered = answer.number === number
  return {
    firm: isAnswered ? answer.firm : undefined,
    error: isAnswered ? answer.error : undefined,
    looking: isOrgNumber(number) && !isAnswered,
    setAnswer,
  }
}

function Firm({ firm }: { firm: OrganisationLookup }) {
  const place = [firm.postal_code, firm.city].filter(Boolean).join(' ')
  const address = [firm.address_line, place].filter(Boolean).join(', ')
  return (
    <div className={styles.card}>
      <Text weight="600">{firm.name}</Text>
      {address && <Text size="secondary" tone="muted">{address}</Text>}
      <Text size="secondary" tone="muted">Org.nr. {formatOrgNumber(firm.org_no)}</Text>
      {firm.exists && (
        <Text size="secondary">
          {firm.member
            ? 'Du er allerede med i dette firmaet.'
            : 'Firmaet bruker allerede Zelto. Be en administrator der om en invitasjon, så får du tilgang.'}
        </Text>
      )}
    </div>
  )
}
