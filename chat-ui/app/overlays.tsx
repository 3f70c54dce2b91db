/*
 * Draws the shell's list of open overlays, each in its own keyboard level and behind its own wall
 * against crashes. The kind of an overlay picks its component from a table, and the rest of its
 * fields go to that component as props. Closing goes back through the shell store, which changes
 * the list and thereby what is drawn. The components come through `later`, so a dialog's code may
 * arrive after the dialog was asked for.
 */
import type { ComponentType, ReactNode } from 'react'
import type { OpenOverlay, Overlay, OverlayProps } from '../../chat-core/shell/shell.ts'
import { keyLevelContext, Sheet, useKeys } from '../kit/index.ts'
import { useShell, useStores } from '../stores.tsx'
import { later } from './later.tsx'
import { Wall } from './Wall.tsx'

type Kind = Overlay['kind']

/**
 * The mapped type demands an entry for each kind and checks that the component takes that kind's
 * props, so a new overlay without a view doesn't compile. None is marked `rarely`, so all of them
 * also join the code that is fetched while the page is idle.
 */
const views: { [K in Kind]: ComponentType<OverlayProps<K>> } = {
  accountMenu: later(() => import('../shell/AccountMenu.tsx'), 'AccountMenu'),
  agents: later(() => import('../agents/AgentsDialog.tsx'), 'AgentsDialog'),
  channelSettings: later(() => import('../automations/ChannelSettingsDialog.tsx'), 'ChannelSettingsDialog'),
  companyPicker: later(() => import('../shell/CompanyPicker.tsx'), 'CompanyPicker'),
  contactCard: later(() => import('../people/ContactCard.tsx'), 'ContactCard'),
  conversationFiles: later(() => import('../thread/ConversationFiles.tsx'), 'ConversationFiles'),
  conversationLanguages: later(() => import('../settings/ConversationLanguages.tsx'), 'ConversationLanguageMenu'),
  conversationMenu: later(() => import('../conversations/ConversationMenu.tsx'), 'ConversationMenu'),
  conversationNotifications: later(() => import('../settings/NotificationSettings.tsx'), 'NotificationSettingsDialog'),
  conversationNuvra: later(() => import('../settings/ConversationNuvra.tsx'), 'ConversationAssistantSettings'),
  createCompany: later(() => import('../people/CreateCompany.tsx'), 'CreateCompanyDialog'),
  drawer: later(() => import('./Drawer.tsx'), 'Drawer'),
  group: later(() => import('../people/GroupDetails.tsx'), 'GroupDialog'),
  invite: later(() => import('../people/InviteDialog.tsx'), 'InviteDialog'),
  newMessage: later(() => import('../people/NewMessage.tsx'), 'NewMessage'),
  pictures: later(() => import('../feed/FeedPictures.tsx'), 'FeedPictures'),
  planMeeting: later(() => import('../meetings/PlanMeetingSheet.tsx'), 'PlanMeetingSheet'),
  report: later(() => import('../cards/ReportViewer.tsx'), 'ReportViewer'),
  safetyNumber: later(() => import('../safetyNumber/SafetyNumberDialog.tsx'), 'SafetyNumberDialog'),
  settings: later(() => import('../settings/SettingsScreen.tsx'), 'SettingsScreen'),
  shortcuts: later(() => import('../shell/KeyboardShortcuts.tsx'), 'ShortcutsHelpDialog'),
  signOut: later(() => import('../shell/SignOutDialog.tsx'), 'SignOutDialog'),
  task: later(() => import('../tasks/CreateTaskDialog.tsx'), 'CreateTaskDialog'),
  vaultEntry: later(() => import('../vault/VaultEditor.tsx'), 'VaultEditor'),
}

/** Everything that lies over the frame, the newest on top. Escape closes one after the other. */
export function Overlays({ only }: {
  /** Before somebody has signed in, an invitation is all that can be shown. */
  only?: Kind
}) {
  // The key is the overlay's id and not its kind. When one dialog replaces another of the same
  // kind, React mounts a new one, and text typed in the old doesn't carry over.
  const overlays = useShell(state => state.overlays)
  return overlays
    .filter(({ kind }) => !only || kind === only)
    .map(overlay => (
      <keyLevelContext.Provider key={overlay.id} value={overlay.id}>
        <OverlayView overlay={overlay} />
      </keyLevelContext.Provider>
    ))
}

function OverlayView({ overlay }: { overlay: OpenOverlay }) {
  const { shell } = useStores()
  // The store closes by kind, so the id is checked first. If overlay 3 has given way to overlay 4
  // of the same kind, a late `close` from 3 finds no 3 in the list and leaves 4 alone.
  const close = () => {
    // An answer may come when this one is gone, and somebody writes in the next of its kind.
    if (shell.getState().overlays.some(({ id }) => id === overlay.id)) shell.getState().close(overlay.kind)
  }
  // What the overlay opens, and a `Sheet` that it draws itself with, stand above this and are asked first.
  useKeys({ Escape: close }, { modal: true })
  // TypeScript can't tie `overlay.kind` to the matching props in one lookup, so the type is
  // narrowed to what all views share. The table's own type has already checked the pairs.
  const View = views[overlay.kind] as ComponentType<{ onClose: () => void }>
  // A view that crashes, or whose code fails to load, takes its own frame with it. This sheet
  // gives the message a frame that can still be closed.
  const aroundCrash = (crash: ReactNode) => (
    <Sheet dialog role="alertdialog" accessibilityLabel="Noe gikk galt" onClose={close}>{crash}</Sheet>
  )
  return <Wall around={aroundCrash}><View {...overlay} onClose={close} /></Wall>
}
