import { useEffect } from 'react'
import type { AssistantConversation } from '../../chat-core/api/assistant.ts'
import { proposedQuestions } from '../../chat-core/assistant/messages.ts'
import { formatListTime } from '../../chat-core/text/dates.ts'
import {
  ErrorLine, FloatingButton, IconTile, Middle, Pressable, ScrollArea, SectionHeader, Spinner, Text, useStill, walkRows,
} from '../kit/index.ts'
import { useAppActive } from '../shell/activity.ts'
import { CompanyFilterButton } from '../shell/CompanyFilterButton.tsx'
import { useRecovery, useReload } from '../shell/reload.ts'
import { SectionTitleBar } from '../shell/TopBar.tsx'
import { useAssistant, useChat, useStores } from '../stores.tsx'
import { useToday } from '../useToday.ts'
import styles from './assistant.module.css'
import { Introduction, introduction } from './Introduction.tsx'

/** Where conversations with the assistant begin, and where the earlier ones are found. */
export function AssistantHome() {
  const { assistant } = useStores()
  const conversations = useStill(useAssistant(state => state.conversations))
  const company = useAssistant(state => state.context.client)
  const isActive = useAppActive()
  useReload(() => assistant.getState().refresh())
  useRecovery(() => !assistant.getState().listed && assistant.getState().error !== null, () => assistant.getState().refresh())
  // Whoever comes back to the window, or to this section, sees what another machine has asked meanwhile.
  useEffect(() => {
    if (isActive || !assistant.getState().listed) void assistant.getState().refresh()
  }, [assistant, company, isActive])

  const begin = (question?: string) => assistant.getState().startNew(question)
  return (
    <>
      <ScrollArea className={styles.scroller}>
        <div className={styles.column}>
          <SectionTitleBar title="Nuvra" />
          <CompanyFilterButton mode="home" />
          <Introduction text={introduction}>
            <div className={styles.suggestions}>
              {proposedQuestions.map(text => (
                <Pressable key={text} className={styles.suggestion} aria-label={text} onPress={() => begin(text)}>
                  {text} →
                </Pressable>
              ))}
            </div>
          </Introduction>
          <SectionHeader label="Samtalene dine" />
          {conversations.length > 0 ? (
            <ul
              className={styles.conversations}
              aria-label="Samtaler med Nuvra"
              onKeyDown={event => walkRows(event, 'li > button')}
            >
              {conversations.map(conversation => (
                <li key={conversation.id}>
                  <AssistantConversationRow
                    conversation={conversation}
                    onPress={() => void assistant.getState().open(conversation.id)}
                  />
                </li>
              ))}
            </ul>
          ) : <NoConversations />}
        </div>
      </ScrollArea>
      <FloatingButton icon="nuvra" label="Ny samtale med Nuvra" onPress={() => begin()} />
    </>
  )
}

function NoConversations() {
  const { assistant } = useStores()
  const isLoading = useAssistant(state => state.loading)
  const isKnown = useAssistant(state => state.listed)
  const error = useAssistant(state => state.error)
  // They belong to companies, so there is none to wait for.
  const hasNoCompany = useChat(state => state.companiesKnown && state.companies.length === 0)
  if (!isKnown && !hasNoCompany) {
    return error
      ? <ErrorLine text={error} busy={isLoading} onRetry={() => void assistant.getState().refresh()} />
      : <Middle><Spinner label="Henter samtalene" /></Middle>
  }
  return (
    <p className={styles.nothing} role={error ? 'alert' : undefined}>
      {error ?? 'Ingen samtaler ennå. Spør Nuvra om noe — ordrer, kunder, tall, hva som helst i Zelto.'}
    </p>
  )
}

function AssistantConversationRow({ conversation: { sharedBy, title, updatedAt }, onPress }: {
  conversation: AssistantConversation
  onPress: () => void
}) {
  const today = useToday()
  return (
    <Pressable className={styles.conversation} onPress={onPress}>
      <IconTile round icon="nuvra" size={44} iconSize={22} />
      <span className={styles.texts}>
        <span className={styles.line}>
          <Text lines={1} className={styles.title}>{title || 'Samtale'}</Text>
          {updatedAt > 0 && <Text size="meta" tone="muted">{formatListTime(updatedAt, today)}</Text>}
        </span>
        {sharedBy && <Text size="secondary" tone="muted" lines={1}>Delt av {sharedBy}</Text>}
      </span>
    </Pressable>
  )
}
