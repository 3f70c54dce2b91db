import { useEffect, useRef, type ReactNode } from 'react'
import { errorText } from '../../chat-core/api/errorText.ts'
import { samePlace } from '../../chat-core/shell/leading.ts'
import { isFolderOpen } from '../../chat-core/shell/shell.ts'
import type { OverlayProps } from '../../chat-core/shell/shell.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { useHost } from '../host.tsx'
import { Icon } from '../icons/index.ts'
import {
  classes, CountBadge, DrawerSectionHeader, moveFocus, Pressable, splitWidth, Text, useFocusInside, useWindowSize,
} from '../kit/index.ts'
import { AboutPanel } from '../settings/AboutPanel.tsx'
import { MyAvatar } from '../shell/AccountButton.tsx'
import { EnvironmentBadge } from '../shell/EnvironmentBadge.tsx'
import { menuIcon, useBadges, useCompanyFolders, useNavigation } from '../shell/navigation.ts'
import { FolderIcon } from '../shell/Rail.tsx'
import { useChat, useShell, useStores } from '../stores.tsx'
import styles from './Drawer.module.css'

/** Every place of the app by its full name. In a wide window it opens beside the rail. */
export function Drawer({ onClose }: OverlayProps<'drawer'>) {
  const { width } = useWindowSize()
  const panel = useRef<HTMLDivElement>(null)
  const { vault } = useStores()
  useFocusInside(panel)
  // Whoever lost the right to the vault finds no way there, and whoever got it needs no new start.
  useEffect(() => {
    vault.getState().probe()
    return () => vault.getState().probe()
  }, [vault])
  return (
    <div className={classes(styles.layer, width >= splitWidth && styles.besideRail)}>
      <div
        ref={panel}
        className={styles.panel}
        role="dialog"
        aria-modal
        aria-label="Meny"
        tabIndex={-1}
        onKeyDown={event => panel.current && moveFocus(event, panel.current)}
      >
        <DrawerContent />
      </div>
      <button type="button" className={styles.backdrop} aria-label="Lukk menyen" tabIndex={-1} onClick={onClose} />
    </div>
  )
}

function DrawerContent() {
  const { chat, composer, savedMessages, shell } = useStores()
  const { closeMenus, openFolder, setTab, show } = shell.getState()
  const state = useShell(one => one)
  const baseUrl = useChat(one => one.session?.baseUrl)
  const { sections } = useNavigation()
  const folders = useCompanyFolders()
  const badges = useBadges()
  const { buildInfo } = useHost()
  return (
    <>
      <Account />
      <nav className={styles.places} aria-label="Steder">
        <Pressable
          className={styles.compose}
          data-sheet-item
          onPress={() => {
            closeMenus()
            show({ kind: 'newMessage' })
          }}
        >
          <Icon name="compose" size={18} /> Ny melding
        </Pressable>
        <Places label="Lagret">
          <DrawerItem
            label="Lagrede meldinger"
            icon={<Icon name="saved" size={19} />}
            onPress={() => {
              setTab('chats')
              savedMessages.openSavedMessages(samePlace({ chat, composer, shell })).catch((failure: unknown) =>
                chat.setState({ error: errorText(failure, 'Kunne ikke åpne lagrede meldinger.') }))
            }}
          />
        </Places>
        <DrawerSectionHeader title="Meldinger" />
        <Places label="Meldinger">
          {folders.map(folder => (
            <DrawerItem
              key={`${folder.kind}:${folder.slug}`}
              label={folder.label}
              icon={<FolderIcon folder={folder} size={22} />}
              count={folder.unread}
              active={isFolderOpen(state, folder)}
              onPress={() => openFolder(folder)}
            />
          ))}
        </Places>
        {sections.map(({ key, title, items }) => (
          <div key={key}>
            <DrawerSectionHeader title={title} />
            <Places label={title}>
              {items.map(item => (
                <DrawerItem
                  key={item.tab}
                  label={item.label}
                  icon={<Icon name={menuIcon(item)} size={19} />}
                  count={item.badge && badges[item.badge]}
                  active={state.tab === item.tab}
                  onPress={() => setTab(item.tab)}
                />
              ))}
            </Places>
          </div>
        ))}
      </nav>
      <div className={styles.foot}>
        {buildInfo ? <AboutPanel /> : <Text as="div" size="meta" tone="muted" lines={1}>{baseUrl}</Text>}
      </div>
    </>
  )
}

/** Whose menu this is; opens the menu of my accounts. */
function Account() {
  const { shell } = useStores()
  const me = useChat(state => state.me)
  const companies = useChat(state => state.companies)
  const name = displayNameFromEmail(me)
  return (
    <div className={styles.account}>
      <Pressable
        className={styles.me}
        aria-label={`${name} — konto og innstillinger`}
        aria-haspopup="menu"
        onPress={({ point, anchor }) => shell.getState().show({ kind: 'accountMenu', anchor: point ?? anchor })}
      >
        <MyAvatar size={40} />
        <span className={styles.names}>
          <Text as="div" lines={1} weight="600">{name}</Text>
          <Text as="div" lines={1} size="meta" className={styles.faint}>{me}</Text>
        </span>
        <Icon name="chevron-down" size={16} />
      </Pressable>
      <div className={styles.where}>
        <EnvironmentBadge />
        <Text lines={1} size="meta" className={styles.faint}>
          {companies.length === 1 ? companies[0]!.name : `${companies.length} selskaper`}
        </Text>
      </div>
    </div>
  )
}

function Places({ label, children }: { label: string; children: ReactNode }) {
  return <div role="tablist" aria-label={label} aria-orientation="vertical">{children}</div>
}

function DrawerItem({ label, icon, active = false, count = 0, onPress }: {
  label: string
  icon: ReactNode
  active?: boolean
  count?: number
  onPress: () => void
}) {
  return (
    <Pressable
      role="tab"
      className={classes(styles.item, active && styles.active)}
      aria-label={active ? `${label}, åpen nå` : label}
      aria-selected={active}
      aria-current={active ? 'page' : undefined}
      hint={count > 0 ? `${count} uleste` : undefined}
      data-sheet-item
      onPress={onPress}
    >
      <span className={styles.icon}>{icon}</span>
      <Text lines={1} weight={active ? '700' : undefined} className={styles.label}>{label}</Text>
      {count > 0 ? <CountBadge count={count} /> : active && <Icon name="check" size={16} />}
    </Pressable>
  )
}
