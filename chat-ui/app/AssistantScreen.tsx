import { AssistantConversationView } from '../assistant/AssistantConversationView.tsx'
import { AssistantHome } from '../assistant/AssistantHome.tsx'
import { ComposerInput } from '../composer/ComposerInput.tsx'
import { ListScreen } from '../kit/index.ts'
import { useAssistant, useStores } from '../stores.tsx'

/** The assistant's section: the conversations, and over them the open one. */
export function AssistantScreen() {
  const activeId = useAssistant(state => state.active?.id)
  return (
    <ListScreen list={<AssistantHome />} isCovered={activeId !== undefined}>
      {activeId !== undefined && <AssistantConversationView key={activeId} composer={<Composer />} />}
    </ListScreen>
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
