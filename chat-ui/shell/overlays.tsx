import type { ComponentType } from 'react'
import type { Overlay } from '../../chat-core/shell/shell.ts'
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
import { useShell, useStores } from '../stores.tsx'
import { AccountMenu } from './AccountMenu.tsx'
import { CompanyPicker } from './CompanyPicker.tsx'
import { Drawer } from './Drawer.tsx'
import { ShortcutsHelpDialog } from './KeyboardShortcuts.tsx'
import { hasOverlay, type UnbuiltOverlay } from './unbuilt.ts'

type Kind = Overlay['kind']

/** The props of the component that draws an overlay: what it was shown with, and how it goes away. */
export type OverlayProps<K extends Kind> = Omit<Extract<Overlay, { kind: K }>, 'kind'> & { onClose: () => void }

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
