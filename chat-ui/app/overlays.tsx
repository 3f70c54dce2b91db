import type { ComponentType } from 'react'
import type { Overlay, OverlayProps } from '../../chat-core/shell/shell.ts'
import { ConversationMenu } from '../conversations/ConversationMenu.tsx'
import { keyLevelContext, useKeys } from '../kit/index.ts'
import { ContactCard } from '../people/ContactCard.tsx'
import { CreateCompanyDialog } from '../people/CreateCompany.tsx'
import { GroupDialog } from '../people/GroupDetails.tsx'
import { InviteDialog } from '../people/InviteDialog.tsx'
import { NewMessage } from '../people/NewMessage.tsx'
import { SafetyNumberDialog } from '../safetyNumber/SafetyNumberDialog.tsx'
import { ConversationLanguageMenu } from '../settings/ConversationLanguages.tsx'
import { ConversationAssistantSettings } from '../settings/ConversationNuvra.tsx'
import { NotificationSettingsDialog } from '../settings/NotificationSettings.tsx'
import { SettingsScreen } from '../settings/SettingsScreen.tsx'
import { AccountMenu } from '../shell/AccountMenu.tsx'
import { CompanyPicker } from '../shell/CompanyPicker.tsx'
import { ShortcutsHelpDialog } from '../shell/KeyboardShortcuts.tsx'
import { hasOverlay, type UnbuiltOverlay } from '../shell/unbuilt.ts'
import { useShell, useStores } from '../stores.tsx'
import { Drawer } from './Drawer.tsx'

type Kind = Overlay['kind']

const views: { [K in Exclude<Kind, UnbuiltOverlay>]: ComponentType<OverlayProps<K>> } = {
  accountMenu: AccountMenu,
  companyPicker: CompanyPicker,
  contactCard: ContactCard,
  conversationLanguages: ConversationLanguageMenu,
  conversationMenu: ConversationMenu,
  conversationNotifications: NotificationSettingsDialog,
  conversationNuvra: ConversationAssistantSettings,
  createCompany: CreateCompanyDialog,
  drawer: Drawer,
  group: GroupDialog,
  invite: InviteDialog,
  newMessage: NewMessage,
  safetyNumber: SafetyNumberDialog,
  settings: SettingsScreen,
  shortcuts: ShortcutsHelpDialog,
}

/** Everything that lies over the frame, the newest on top. Escape closes one after the other. */
export function Overlays({ only }: {
  /** Before somebody has signed in, an invitation is all that can be shown. */
  only?: Kind
}) {
  const overlays = useShell(state => state.overlays)
  return overlays
    .filter(({ kind }) => hasOverlay(kind) && (!only || kind === only))
    .map(overlay => (
      <keyLevelContext.Provider key={overlay.id} value={overlay.id}>
        <OverlayView overlay={overlay} />
      </keyLevelContext.Provider>
    ))
}

function OverlayView({ overlay }: { overlay: Overlay }) {
  const { shell } = useStores()
  const close = () => shell.getState().close(overlay.kind)
  // What the overlay opens, and a `Sheet` that it draws itself with, stand above this and are asked first.
  useKeys({ Escape: close }, { modal: true })
  const View = views[overlay.kind as keyof typeof views] as ComponentType<{ onClose: () => void }>
  return <View {...overlay} onClose={close} />
}
