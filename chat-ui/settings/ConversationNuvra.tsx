import type { Conversation } from '../../chat-core/api/types.ts'
import { settingsOf } from '../../chat-core/assistant/nuvraSettings.ts'
import { findRow } from '../../chat-core/chat/rows.ts'
import { isSecureConversation } from '../../chat-core/secure/conversations.ts'
import type { OverlayProps } from '../../chat-core/shell/shell.ts'
import { Icon } from '../icons/index.ts'
import { ErrorLine, RadioGroup, Sheet, SheetItem, Switch, Text } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import styles from './conversationSettings.module.css'
import { useRowAction } from './rows.tsx'

const title = 'Nuvra og svarforslag'

const suggestModes = [
  { key: 'auto', label: 'Når noen skriver til meg', description: 'Forslagene ligger over feltet til du skriver selv' },
  {
    key: 'manual', label: 'Bare når jeg trykker på stjernen',
    description: 'Ingenting sendes til Nuvra før du ber om det',
  },
] as const

/** What the assistant may do for me in one conversation. */
export function ConversationAssistantSettings({ conversation: ref, anchor, onClose }: OverlayProps<'conversationNuvra'>) {
  const conversation = useChat(state => findRow(state.conversations, ref))
  if (!conversation) return null
  if (!isSecureConversation(conversation)) return <Settings {...{ conversation, anchor, onClose }} />
  return (
    <Sheet
      role="dialog"
      title={title}
      accessibilityLabel="Nuvra kan ikke lese en kryptert samtale"
      anchor={anchor}
      onClose={onClose}
    >
      <div className={styles.texts}>
        <p>🔒 Denne samtalen er ende-til-ende-kryptert. Nuvra kan ikke lese den, så det finnes ingen forslag her.</p>
        <Text as="p" tone="muted">
          Det er krypteringen som virker, ikke en feil — meldingene finnes bare på enhetene deres.
        </Text>
      </div>
    </Sheet>
  )
}

type Props = { conversation: Conversation; anchor: OverlayProps<'conversationNuvra'>['anchor']; onClose: () => void }

function Settings({ conversation, anchor, onClose }: Props) {
  const { nuvraSettings, shell } = useStores()
  const { conversation_id: ref, display_title, title: own } = conversation
  const { nuvraRead, nuvraSuggest } = settingsOf(conversation)
  const { error, run } = useRowAction(`${title} for ${display_title || own || 'samtalen'}`, 'Kunne ikke endre innstillingen')
  return (
    <Sheet
      role="dialog"
      title={title}
      accessibilityLabel={`${title} for ${display_title || own || 'samtalen'}`}
      anchor={anchor}
      onClose={onClose}
    >
      <div className={styles.texts}>
        <Switch
          label="La Nuvra lese denne samtalen"
          description="Gjelder bare deg, og følger deg til dine andre enheter."
          checked={nuvraRead}
          onChange={on => void run(() => nuvraSettings.getState().setNuvraRead(ref, on))}
        />
        <Text as="p" size="secondary" tone="muted">
          De siste 20 meldingene i tråden sendes til Nuvra i EU når det trengs et forslag. De brukes der og da, og lagres
          ikke hos modellen. De andre i samtalen får ikke beskjed, og ser bare meldingen du faktisk sender.
        </Text>
        {nuvraRead && (
          <div className={styles.modes}>
            <RadioGroup
              label="Når skal Nuvra foreslå svar?"
              options={suggestModes}
              value={nuvraSuggest}
              onChange={mode => void run(() => nuvraSettings.getState().setNuvraSuggest(ref, mode))}
            />
          </div>
        )}
        <Text as="div" size="secondary" tone="muted" className={styles.lock}>
          <Icon name="lock" size={14} />
          <p>Sikre samtaler kan Nuvra aldri lese. Der finnes ikke denne bryteren.</p>
        </Text>
      </div>
      <ErrorLine text={error} />
      <SheetItem
        label="Standard for nye samtaler ›"
        hint="Om Nuvra kan lese samtaler du oppretter"
        onPress={() => {
          onClose()
          shell.getState().show({ kind: 'settings', section: 'nuvra' })
        }}
      />
      <SheetItem label="Ferdig" onPress={onClose} />
    </Sheet>
  )
}
