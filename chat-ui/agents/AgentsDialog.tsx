import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import type { AssistantAgent } from '../../chat-core/api/agents.ts'
import { agentOwnerText, isMyAgent } from '../../chat-core/agents/agentsStore.ts'
import { parseRef } from '../../chat-core/api/refs.ts'
import { DIRECT } from '../../chat-core/chat/rows.ts'
import type { OverlayProps } from '../../chat-core/shell/shell.ts'
import {
  classes, ConfirmDialog, DialogBody, DiscardDialog, EmptyText, ErrorLine, LiveText, Pressable, Sheet, SheetItem,
  Text,
} from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import { AgentForm, useAgentDraft } from './AgentForm.tsx'
import styles from './agents.module.css'

/** The agents of a company, and the form for a new one. With a conversation only the form, for an agent that writes there. */
export function AgentsDialog({ conversation, draft, onClose }: OverlayProps<'agents'>) {
  const { agents, chat, shell } = useStores()
  const busy = useStore(agents, state => state.busy !== '')
  const [isNew, setIsNew] = useState(Boolean(conversation || draft))
  const [deleted, setDeleted] = useState<AssistantAgent | null>(null)
  const [isLeaving, setLeaving] = useState(false)
  const form = useAgentDraft(draft)
  const home = useChat(state => state.company)
  useEffect(() => {
    const { companyFilter } = shell.getState()
    agents.getState().show(conversation ? parseRef(conversation).company : companyFilter || chat.getState().company)
  }, [agents, chat, conversation, shell])
  // A new account may get its first company while this is open.
  useEffect(() => {
    if (home && !agents.getState().company) agents.getState().show(home)
  }, [agents, home])

  const close = () => {
    if (!busy) onClose()
  }
  const show = (next: boolean) => {
    agents.getState().clearTexts()
    // Those in direct conversations are made there; a new one with a thread of its own belongs to a company.
    if (shell.getState().companyFilter === DIRECT) agents.getState().show(next ? chat.getState().company : DIRECT)
    setIsNew(next)
  }
  const leaveForm = () => {
    if (busy) return
    if (!conversation) show(false)
    else if (form.isWritten) setLeaving(true)
    else onClose()
  }
  return (
    <>
      <Sheet
        dialog
        size="wide"
        role="dialog"
        title={isNew ? 'Ny agent' : 'Agenter'}
        onClose={isNew ? leaveForm : close}
      >
        <DialogBody>
          {isNew
            ? <AgentForm form={form} conversation={conversation} onCancel={leaveForm} onCreated={onClose} />
            : <AgentList onNew={() => show(true)} onOpened={onClose} onDelete={setDeleted} />}
        </DialogBody>
      </Sheet>
      {isLeaving && <DiscardDialog onDiscard={onClose} onClose={() => setLeaving(false)} />}
      {deleted && (
        <ConfirmDialog
          title={`Slett ${deleted.name}?`}
          message="Agenten slutter å sjekke. Tråden med det den har meldt fra om blir stående."
          confirmLabel="Slett agenten"
          onConfirm={() => void agents.getState().remove(deleted)}
          onClose={() => setDeleted(null)}
        />
      )}
    </>
  )
}

function AgentList({ onNew, onOpened, onDelete }: {
  onNew: () => void
  onOpened: () => void
  onDelete: (agent: AssistantAgent) => void
}) {
  const { agents, busy, error, info, loading } = useStore(useStores().agents)
  return (
    <>
      <Text as="p" tone="muted">
        En agent følger med på noe du bestemmer, og skriver i sin egen tråd når det er noe å melde. Du kan svare den i tråden.
      </Text>
      <SheetItem icon="+" label="Ny agent" disabled={busy !== ''} onPress={onNew} />
      {agents?.length ? (
        <ul className={styles.list} aria-label="Agenter">
          {agents.map(agent => (
            <AgentRow
              key={agent.agent_id}
              agent={agent}
              isBusy={busy === agent.agent_id}
              disabled={busy !== ''}
              onOpened={onOpened}
              onDelete={() => onDelete(agent)}
            />
          ))}
        </ul>
      ) : (agents || loading) && <EmptyText text="Ingen agenter ennå." loading={!agents} />}
      <div className={styles.outcome}>
        <LiveText text={info} />
        <ErrorLine text={error} />
      </div>
    </>
  )
}

function AgentRow({ agent, isBusy, disabled, onOpened, onDelete }: {
  agent: AssistantAgent
  isBusy: boolean
  disabled: boolean
  onOpened: () => void
  onDelete: () => void
}) {
  const { check, openThread, setStatus } = useStores().agents.getState()
  const isPaused = agent.status === 'paused'
  return (
    <li className={classes(styles.agent, isBusy && styles.busy)} aria-busy={isBusy || undefined}>
      <Pressable
        className={styles.about}
        hint="Åpner tråden"
        disabled={disabled}
        onPress={() => void openThread(agent).then(opened => opened && onOpened())}
      >
        <Text as="div" lines={1} weight="600">{agent.name}{isPaused && ' · på pause'}</Text>
        <Text as="div" size="secondary" lines={2}>{agent.instruction}</Text>
        <Text as="div" size="meta" tone="muted">{historyOf(agent)}</Text>
      </Pressable>
      {isMyAgent(agent) ? (
        <div className={styles.actions}>
          <SheetItem icon="▶" label="Sjekk nå" disabled={disabled} onPress={() => void check(agent)} />
          <SheetItem
            icon={isPaused ? '▶' : '⏸'}
            label={isPaused ? 'Start igjen' : 'Pause'}
            disabled={disabled}
            onPress={() => void setStatus(agent, isPaused ? 'active' : 'paused')}
          />
          <SheetItem icon="🗑" danger label="Slett" disabled={disabled} onPress={onDelete} />
        </div>
      ) : <Text as="p" size="meta" tone="muted" className={styles.owner}>{agentOwnerText(agent)}</Text>}
    </li>
  )
}

function historyOf({ last_error, report_count: count = 0, schedule_text }: AssistantAgent): string {
  const reports = count > 0 ? `${count} ${count === 1 ? 'melding' : 'meldinger'}` : 'har ikke meldt fra ennå'
  return [schedule_text, reports, last_error && 'feilet sist'].filter(Boolean).join(' · ')
}
