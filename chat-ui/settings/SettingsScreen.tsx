/*
 * Lays out the settings as a list of sections and the body of the chosen one. A window at least
 * `splitWidth` wide shows both side by side; a narrower one shows either the list or the section,
 * with a way back. The chosen id is kept here and looked up among the sections that the host
 * offers, so an id it doesn't offer counts as no choice. Each id leads to a component in one
 * table, and that component is mounted anew when the section or the account changes.
 */
import { useRef, useState, type ComponentType } from 'react'
import type { SettingsSection } from '../../chat-core/shell/settingsLink.ts'
import type { OverlayProps } from '../../chat-core/shell/shell.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { accountId } from '../../common/account.ts'
import { useHost } from '../host.tsx'
import { Icon } from '../icons/index.ts'
import {
  BackHeader, classes, IconButton, moveFocus, Pressable, ScrollArea, splitWidth, Text, useFocusInside, useKeys,
  useWindowSize,
} from '../kit/index.ts'
import { MyAvatar } from '../shell/AccountButton.tsx'
import { ShortcutsTable } from '../shell/KeyboardShortcuts.tsx'
import { useChat, useStores } from '../stores.tsx'
import { AboutPanel } from './AboutPanel.tsx'
import { AccountSettings, ProfileSettings } from './AccountSettings.tsx'
import { AppearanceSettings, PrivacySettings } from './DeviceSettings.tsx'
import { groupedSections, type SectionGroup } from './groups.ts'
import { NotificationSettingsPanel } from './NotificationSettings.tsx'
import { NuvraDefaultsSettings } from './NuvraDefaults.tsx'
import { SettingsCard } from './rows.tsx'
import { SecuritySettings } from './SecuritySettings.tsx'
import styles from './SettingsScreen.module.css'
import { StorageSettings } from './StorageSettings.tsx'
import { WritingSettings } from './WritingSettings.tsx'

/**
 * The Record type makes the table complete: a new SettingsSection fails to compile until it has a
 * body.
 */
const bodies: Record<SettingsSection, ComponentType> = {
  profil: ProfileSettings,
  kontoer: AccountSettings,
  // The wrappers are made once, with the module. Created during a render, they would be a new
  // component type each time, and React would throw away the state of the panel inside.
  varsler: () => <SettingsCard><NotificationSettingsPanel /></SettingsCard>,
  utseende: AppearanceSettings,
  skriving: WritingSettings,
  nuvra: NuvraDefaultsSettings,
  hurtigtaster: () => <SettingsCard padded><ShortcutsTable /></SettingsCard>,
  sikkerhet: SecuritySettings,
  personvern: PrivacySettings,
  lagring: StorageSettings,
  om: () => <SettingsCard padded><AboutPanel /></SettingsCard>,
}

/** All settings, over everything but the rail: list and section side by side, or one after the other. */
export function SettingsScreen({ section: asked, onClose }: OverlayProps<'settings'>) {
  const columns = useWindowSize().width >= splitWidth
  // The host decides which sections exist here, so one that `asked` names may be missing from the
  // list.
  const groups = groupedSections(useHost())
  const sections = groups.flatMap(group => group.sections)
  // `asked` counts only for the first render. Afterwards the person's own choice stands, even if
  // the prop changes.
  const [chosen, choose] = useState<string | null>(asked ?? null)
  const section = sections.find(({ id }) => id === chosen)
  // Side by side there must be a section to show, so the first is taken. React allows setting
  // state during a render if it comes to rest: the next pass finds the section and skips this
  // line. It needs at least one section in the groups. A choice made this way stays, so a window
  // that is then narrowed shows the section and not the list.
  if (columns && !section) choose(sections[0]!.id)

  const panel = useRef<HTMLDivElement>(null)
  useFocusInside(panel)
  // Escape leads from a section back to the list only where the two follow one another. In
  // columns, or on the list itself, this handler is off and the key is left to others.
  useKeys({ Escape: () => choose(null) }, { active: !columns && section !== undefined })
  // The address of the signed-in person, from which the header also makes the name to show.
  const me = useChat(state => state.me)
  // What one account has or allows must not stay on the screen of the next.
  const account = useChat(state => state.session && accountId(state.session))
  // In columns both parts are drawn. In a narrow window exactly one is: the list without a
  // section, otherwise the section.
  const showsList = columns || !section
  // tabIndex -1 lets a script put the focus on the dialog itself without making it a stop for Tab.
  // Further down, the key on the scroll area gives each section a new one, so a section doesn't
  // open scrolled to where the last one was left.
  return (
    <div
      ref={panel}
      className={classes(styles.screen, columns && styles.columns)}
      role="dialog"
      aria-label="Innstillinger"
      tabIndex={-1}
      onKeyDown={event => panel.current && moveFocus(event, panel.current)}
    >
      {showsList && (
        <div className={styles.side}>
          <Header title="Innstillinger" subtitle={columns ? `${displayNameFromEmail(me)} · ${me}` : ''} onClose={onClose} />
          <ScrollArea className={styles.list}>
            {!columns && <Me />}
            <SectionList groups={groups} chosen={columns ? chosen : null} onChoose={choose} />
          </ScrollArea>
        </div>
      )}
      {section && (
        <div className={styles.main}>
          {!columns && <Header title={section.label} onBack={() => choose(null)} onClose={onClose} />}
          <ScrollArea
            key={section.id}
            className={styles.section}
            // Nothing in it takes the focus, and keys still have to scroll it.
            label={section.id === 'hurtigtaster' ? 'Alle hurtigtaster' : undefined}
          >
            {columns && <h2 className={styles.heading}>{section.label}</h2>}
            <Text as="p" size="secondary" tone="muted" className={styles.hint}>{section.hint}</Text>
            <SectionBody key={account} id={section.id} />
          </ScrollArea>
        </div>
      )}
    </div>
  )
}

function SectionBody({ id }: { id: SettingsSection }) {
  // The capital letter matters: JSX takes a lower-case name for an HTML element and would not look
  // at the variable.
  const Body = bodies[id]
  return <Body />
}

function Header({ title, subtitle, onBack, onClose }: {
  title: string
  subtitle?: string
  onBack?: () => void
  onClose: () => void
}) {
  // Both parts of the screen use this header. Only a section in a narrow window passes `onBack`;
  // the list has nowhere to go back to.
  return (
    <BackHeader
      title={title}
      subtitle={subtitle}
      backLabel="Tilbake til innstillinger"
      onBack={onBack}
      right={<IconButton icon="close" label="Lukk innstillinger" onPress={onClose} />}
    />
  )
}

/**
 * Drawn only in a narrow window. In columns the header's subtitle already carries the name and
 * address.
 */
function Me() {
  const { shell } = useStores()
  const me = useChat(state => state.me)
  return (
    <Pressable
      className={styles.me}
      aria-label="Min profil"
      onPress={() => shell.getState().show({ kind: 'contactCard', email: me })}
    >
      <MyAvatar size={52} />
      <span className={styles.titles}>
        <Text as="div" lines={1} weight="600">{displayNameFromEmail(me)}</Text>
        <Text as="div" size="secondary" tone="muted" lines={1}>{me}</Text>
      </span>
      <Chevron />
    </Pressable>
  )
}

/** Marks the section that stands beside it; without one, every row leads on. */
function SectionList({ groups, chosen, onChoose }: {
  groups: readonly SectionGroup[]
  chosen: string | null
  onChoose: (id: SettingsSection) => void
}) {
  // `chosen` is null in a narrow window even if a section was picked before, so no row is marked
  // and each gets a chevron. `|| undefined` drops the aria-current attribute from the other rows
  // instead of writing it as "false".
  return groups.map(({ title, sections }) => (
    <div key={title} className={styles.group} role="group" aria-label={title}>
      <Text as="h2" size="label" tone="faint" className={styles.groupTitle}>{title}</Text>
      {sections.map(({ id, label, hint, icon }) => (
        <Pressable
          key={id}
          className={classes(styles.entry, id === chosen && styles.chosen)}
          aria-current={id === chosen || undefined}
          hint={hint}
          data-sheet-item
          onPress={() => onChoose(id)}
        >
          <Icon name={icon} size={17} />
          <Text lines={1} className={styles.titles}>{label}</Text>
          {chosen === null && <Chevron />}
        </Pressable>
      ))}
    </div>
  ))
}

/**
 * Hidden from screen readers, which would otherwise read the sign out as part of the row's name.
 */
const Chevron = () => <span aria-hidden className={styles.chevron}>›</span>
