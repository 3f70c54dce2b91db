import { useStore } from 'zustand'
import type { ConversationChanges } from '../../chat-core/api/teamChat.ts'
import { settingsOf } from '../../chat-core/assistant/nuvraSettings.ts'
import { reportChannelFor } from '../../chat-core/automations/channels.ts'
import { findRow } from '../../chat-core/chat/rows.ts'
import { isFlaggedUnread } from '../../chat-core/profile/chatFlags.ts'
import { mayBeSecure } from '../../chat-core/secure/conversations.ts'
import type { Overlay, OverlayProps } from '../../chat-core/shell/shell.ts'
import { useManifestOf } from '../automations/useManifestOf.ts'
import { Sheet, SheetItem } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'

/** What a person can change about a conversation for themselves. */
export function ConversationMenu({ conversation: ref, anchor, onClose }: OverlayProps<'conversationMenu'>) {
  const { chat, chatFlags, meetingFlows, messageActions, notices, shell } = useStores()
  const conversation = useChat(state => findRow(state.conversations, ref))
  const marked = useStore(chatFlags, state => state.flags.unread)
  const hasReports = useManifestOf(ref, reportChannelFor)
  if (!conversation) return null
  const { archived, kind, muted, pinned, unread_count: unread = 0 } = conversation
  const title = conversation.display_title || conversation.title || 'Samtale'
  const readsNuvra = settingsOf(conversation).nuvraRead
  const isUnread = unread > 0 || isFlaggedUnread(conversation, marked)

  const tell = (text: string) =>
    notices.getState().show({ key: 'conversation-menu', text, tone: 'error', retrying: false })
  const thenClose = (action: () => void) => () => {
    action()
    onClose()
  }
  const setFlags = (flags: ConversationChanges) => thenClose(() => {
    chat.getState().setFlags(ref, flags).catch(() => tell('Kunne ikke endre innstillingen'))
  })
  const open = (overlay: Overlay) => thenClose(() => shell.getState().show(overlay))
  const openNotifications = open({ kind: 'conversationNotifications', conversation: ref })
  async function markUnread(on: boolean) {
    await chatFlags.getState().setUnread(ref, on)
    const { error } = chatFlags.getState()
    if (error) tell(error)
  }
  function markRead() {
    void markUnread(false)
    if (unread > 0) void messageActions.markConversationRead(ref)
  }
  return (
    <Sheet title={title} role="menu" accessibilityLabel={`Valg for samtalen ${title}`} anchor={anchor} onClose={onClose}>
      {/* An agent could neither read nor write what is encrypted. */}
      {(kind === 'group' || kind === 'channel') && conversation.my_role === 'owner' && !mayBeSecure(conversation) && (
        <SheetItem
          icon="🤖"
          label={`Ny agent i denne ${kind === 'channel' ? 'kanalen' : 'gruppen'}`}
          hint="Agenten skriver det den finner her, ikke i en egen tråd"
          onPress={open({ kind: 'agents', conversation: ref })}
        />
      )}
      <SheetItem
        icon={pinned ? 'unpin' : 'pin'}
        label={pinned ? 'Løsne' : 'Fest øverst'}
        onPress={setFlags({ pinned: !pinned })}
      />
      <SheetItem
        icon={muted ? 'unmute' : 'mute'}
        label={muted ? 'Slå på varsler' : 'Demp'}
        // For how long is asked for there.
        onPress={muted ? setFlags({ muted: false }) : openNotifications}
      />
      <SheetItem
        icon="unmute"
        label="Varsler og lyd …"
        hint="Åpner varselinnstillingene for samtalen"
        onPress={openNotifications}
      />
      {hasReports && (
        <SheetItem
          icon="📋"
          label="Rapportinnstillinger …"
          hint="Hva morgenbriefen i denne kanalen dekker, og når den leveres"
          onPress={open({ kind: 'channelSettings', conversation: ref, screen: 'cs-report' })}
        />
      )}
      <SheetItem
        icon="drive"
        label="Filer i samtalen …"
        hint="Alt som er delt her — vedlegg og dokumenter fra Filer"
        onPress={open({ kind: 'conversationFiles', conversation: ref })}
      />
      <SheetItem
        icon="🌍"
        label="Språk og oversettelse …"
        hint="Velg hvilket språk du leser og skriver denne samtalen på"
        onPress={open({ kind: 'conversationLanguages', conversation: ref, anchor })}
      />
      <SheetItem
        icon="nuvra"
        label="Nuvra og svarforslag …"
        hint={readsNuvra ? 'På — Nuvra foreslår svar i denne samtalen' : 'Av — Nuvra leser ikke denne samtalen'}
        onPress={open({ kind: 'conversationNuvra', conversation: ref, anchor })}
      />
      {kind === 'group' && (
        <>
          <SheetItem
            icon="call"
            label="Ring alle i gruppa"
            hint="Bare lyd. Det ringer hos alle med en gang, som i en direktesamtale"
            onPress={thenClose(() => void meetingFlows.ring(ref, 'audio'))}
          />
          <SheetItem
            icon="video"
            label="Videoring alle i gruppa"
            hint="Som over, men med kamera på fra start"
            onPress={thenClose(() => void meetingFlows.ring(ref, 'video'))}
          />
          <SheetItem
            icon="meet"
            label="Planlegg møte …"
            hint="Booker tid i møterommet og legger kortet i tråden"
            onPress={open({ kind: 'planMeeting', conversation: ref })}
          />
        </>
      )}
      {isUnread ? (
        <SheetItem icon="seen" label="Merk som lest" onPress={thenClose(markRead)} />
      ) : (
        <SheetItem
          icon="mail-unread"
          label="Merk som ulest"
          hint="Setter en prikk på samtalen til du åpner den"
          onPress={thenClose(() => void markUnread(true))}
        />
      )}
      <SheetItem
        icon="archive"
        label={archived ? 'Hent frem fra arkivet' : 'Arkiver'}
        onPress={setFlags({ archived: !archived })}
      />
    </Sheet>
  )
}
