import { useState } from 'react'
import { useStore } from 'zustand'
import { agentSchedulePresets, scheduleChoices } from '../../chat-core/agents/schedules.ts'
import type { AgentProposal } from '../../chat-core/agents/proposal.ts'
import type { AgentTemplate } from '../../chat-core/api/agents.ts'
import { parseRef } from '../../chat-core/api/refs.ts'
import type { ConversationRef } from '../../chat-core/api/types.ts'
import { findRow } from '../../chat-core/chat/rows.ts'
import { leadUnlessGone } from '../../chat-core/shell/leading.ts'
import {
  ErrorLine, LiveText, PillButton, PrimaryPillButton, Row, SheetItem, Text, TextArea, TextField,
} from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import { AgentTemplatePicker } from './AgentTemplatePicker.tsx'
import styles from './agents.module.css'
import { CompanyChoiceList } from './CompanyChoiceList.tsx'

const CUSTOM = 'custom'
const agentInstructionPlaceholder =
  'F.eks.: «Si fra når en kundefaktura over 50 000 blir betalt, og hvis noe forfaller uten å være purret. Ta med kunde, beløp og fakturanummer.»'

const empty = { template: CUSTOM, name: '', instruction: '', schedule: agentSchedulePresets[0].key as string, quiet: true }

type AgentDraft = ReturnType<typeof useAgentDraft>

/** What is written stays while the list is shown. */
export function useAgentDraft(proposal: AgentProposal | undefined) {
  const [fields, setFields] = useState({ ...empty, ...proposal })
  const [isWritten, setWritten] = useState(false)
  return {
    fields,
    /** The person has written something by hand. */
    isWritten,
    change(changed: Partial<typeof empty>) {
      setFields(old => ({ ...old, ...changed }))
      if (changed.instruction !== undefined) setWritten(changed.instruction.trim() !== '')
    },
    /** Without one, people write themselves. What they have written already stays. */
    pick(template: AgentTemplate | null) {
      if (template || fields.template !== CUSTOM) setWritten(false)
      if (template) {
        const { key, instruction, name, quiet = true, schedule = empty.schedule } = template
        setFields({ template: key, name, instruction, schedule, quiet })
      } else if (fields.template !== CUSTOM) {
        setFields(empty)
      }
    },
  }
}

export function AgentForm({ form, conversation: ref, onCancel, onCreated }: {
  form: AgentDraft
  /** Where the agent writes, unless it gets a thread of its own. */
  conversation?: ConversationRef
  onCancel: () => void
  onCreated: () => void
}) {
  const stores = useStores()
  const { agents } = stores
  const { busy, company, error, templates } = useStore(agents)
  const companies = useChat(state => state.companies)
  const conversation = useChat(state => findRow(state.conversations, ref ?? null))
  const { change, fields: { instruction, name, quiet, schedule, template }, pick } = form
  const isBusy = busy !== ''
  const canCreate = !isBusy && company !== '' && name.trim() !== '' && instruction.trim() !== ''
  const place = conversation?.kind === 'channel' ? 'kanalen' : 'gruppen'

  async function create() {
    const lead = leadUnlessGone(stores)
    const isCreated = await agents.getState().create({
      name: name.trim(),
      instruction: instruction.trim(),
      schedule,
      quiet,
      template: template === CUSTOM ? undefined : template,
      conversation_id: ref && parseRef(ref).id,
    }, made => lead(made, `Agenten «${name.trim()}» er laget.`))
    if (isCreated) onCreated()
  }

  return (
    <form
      className={styles.form}
      onSubmit={event => {
        event.preventDefault()
        if (canCreate) void create()
      }}
    >
      {ref && (
        <Text as="p" tone="muted">
          Skriver i {place} «{conversation?.display_title || conversation?.title || 'samtalen'}» — ikke i en egen tråd.
        </Text>
      )}
      {!ref && companies.length > 1 && (
        <CompanyChoiceList
          companies={companies}
          selected={company}
          disabled={isBusy}
          onPick={slug => {
            // Each company has its own templates; what is written stays.
            change({ template: CUSTOM })
            agents.getState().show(slug)
          }}
        />
      )}
      {templates.length > 0 && (
        <AgentTemplatePicker templates={templates} selected={template} disabled={isBusy} onPick={pick} />
      )}
      <TextField
        label="Navn"
        aria-label="Navn på agenten"
        placeholder="Bilagsoppfølging"
        maxLength={120}
        autoFocus
        readOnly={isBusy}
        value={name}
        onChange={text => change({ name: text })}
      />
      <TextArea
        label="Hva skal den følge med på?"
        aria-label="Oppdrag"
        placeholder={agentInstructionPlaceholder}
        maxLength={4000}
        rows={3}
        readOnly={isBusy}
        value={instruction}
        onChange={text => change({ instruction: text })}
      />
      <Text as="p" size="secondary" tone="muted">
        Agenten kan lese det du selv har tilgang til, og skriver {ref ? `i ${place}` : 'i sin egen tråd'}. Den endrer
        aldri noe — finner den noe som må gjøres, sier den fra.
      </Text>
      <div role="group" aria-label="Hvor ofte" className={styles.schedules}>
        <Text as="div" weight="500" size="secondary" aria-hidden>Hvor ofte</Text>
        {scheduleChoices(schedule).map(({ key, label }) => (
          <SheetItem
            key={key}
            label={label}
            chosen={key === schedule}
            disabled={isBusy}
            onPress={() => change({ schedule: key })}
          />
        ))}
      </div>
      <SheetItem
        label="Si fra bare når det er noe nytt"
        chosen={quiet}
        disabled={isBusy}
        onPress={() => change({ quiet: !quiet })}
      />
      <ErrorLine text={error} />
      <LiveText hidden text={isBusy ? 'Lager agenten…' : ''} />
      <Row gap="sm" justify="flex-end">
        <PillButton label="Avbryt" disabled={isBusy} onPress={onCancel} />
        <PrimaryPillButton type="submit" label={isBusy ? 'Lager agenten…' : 'Lag agenten'} disabled={!canCreate} />
      </Row>
    </form>
  )
}
