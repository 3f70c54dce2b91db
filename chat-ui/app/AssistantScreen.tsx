import { AssistantConversationView } from '../assistant/AssistantConversationView.tsx'
import { AssistantHome } from '../assistant/AssistantHome.tsx'
import styles from '../assistant/assistant.module.css'
import { ComposerInput } from '../composer/ComposerInput.tsx'
import { useAssistant, useStores } from '../stores.tsx'

/** The assistant's section: the conversations, and over them the open one. */
export function AssistantScreen() {
  const activeId = useAssistant(state => state.active?.id)
  return (
    <div className={styles.screen}>
      {/* It keeps its place while a conversation lies over it. */}
      <div className={styles.home} inert={activeId !== undefined}><AssistantHome /></div>
      {activeId !== undefined && <AssistantConversationView key={activeId} composer={<Composer />} />}
    </div>
  )
}

function Composer() {
  const { assistant } = useStores()
  const draft = useAssistant(state => state.draft)
  const conversation = useAssistant(state => state.active?.id)
  const isClosed = useAssistant(state => state.streaming || state.history !== 'here' || state.active?.readOnly === true)
  return (
    <ComposerInput
      value={draft}
      onChangeValue={assistant.getState().setDraft}
      onSend={text => {
        void assistant.getState().send(text)
        return false
      }}
      placeholder="Skriv til Nuvra…"
      disabled={isClosed}
      focusOn={conversation}
    />
  )
}
