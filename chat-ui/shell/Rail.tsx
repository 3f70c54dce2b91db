/*
 * Draws the strip of places: company folders first, then the menu's sections, with the account
 * button at the foot. Folders and sections form one tablist, in which `walkTabs` handles the keys.
 * What is open comes from the shell store and a press goes back there through `openFolder` or
 * `setTab`, so the rail keeps no selection of its own.
 */
import { useEffect, useRef, type ReactNode } from 'react'
import type { CompanyFolder } from '../../chat-core/shell/companies.ts'
import type { NavSection } from '../../chat-core/shell/menu.ts'
import { isFolderOpen } from '../../chat-core/shell/shell.ts'
import { Icon } from '../icons/index.ts'
import { classes, CountBadge, IconButton, Pressable, walkTabs } from '../kit/index.ts'
import { Avatar } from '../people/Avatar.tsx'
import { useShell, useStores } from '../stores.tsx'
import { AccountButton } from './AccountButton.tsx'
import { menuIcon, useBadges, useCompanyFolders } from './navigation.ts'
import styles from './Rail.module.css'

/** The narrow strip at the left of a wide window that leads everywhere. */
export function Rail({ sections, brand }: { sections: readonly NavSection[]; brand?: ReactNode }) {
  const { shell } = useStores()
  const tab = useShell(state => state.tab)
  const folders = useCompanyFolders()
  const badges = useBadges()
  // Read without a subscription, because these are called and not drawn.
  const { closeMenus, setTab, show } = shell.getState()
  const places = useRef<HTMLDivElement>(null)
  // If no place here is open, every item would have `tabIndex` -1 and the Tab key would pass the
  // list by. The first folder then serves as the way in.
  const isListed = useShell(state => folders.some(folder => isFolderOpen(state, folder)))
    || sections.some(({ items }) => items.some(item => item.tab === tab))
  // The drawer and links lead to places that a low window doesn't show here.
  useEffect(() => {
    // With `nearest`, the strip stays still if the place is already in view.
    places.current?.querySelector('[aria-selected=true]')?.scrollIntoView({ block: 'nearest' })
  }, [tab])
  return (
    <nav className={styles.rail} aria-label="Hovedmeny">
      <div className={styles.head}>
        {brand ?? <span className={styles.brand}>ZELTO</span>}
        <IconButton icon="menu" label="Meny" size={40} onPress={() => show({ kind: 'drawer' })} />
        <IconButton
          icon="compose"
          label="Ny melding"
          className={styles.compose}
          onPress={() => {
            // Closes the menus before showing the dialog, so that `closeMenus` can't act on the
            // new overlay.
            closeMenus()
            show({ kind: 'newMessage' })
          }}
        />
      </div>
      <div
        ref={places}
        className={styles.places}
        role="tablist"
        aria-label="Steder"
        aria-orientation="vertical"
        onKeyDown={walkTabs}
      >
        {folders.map((folder, index) => (
          <FolderItem key={`${folder.kind}:${folder.slug}`} folder={folder} isTabStop={!isListed && index === 0} />
        ))}
        {sections.map(({ key, items }) => (
          <div key={key} className={styles.section}>
            {items.map(item => (
              <RailItem
                key={item.tab}
                label={item.short}
                active={item.tab === tab}
                count={item.badge ? badges[item.badge] : 0}
                onPress={() => setTab(item.tab)}
              >
                <Icon name={menuIcon(item)} size={22} />
              </RailItem>
            ))}
          </div>
        ))}
      </div>
      <div className={styles.foot}>
        <AccountButton size={30} />
      </div>
    </nav>
  )
}

/** `isTabStop`: the way in by keyboard, while no place of the rail is open. */
function FolderItem({ folder, isTabStop }: { folder: CompanyFolder; isTabStop: boolean }) {
  const { shell } = useStores()
  // A folder is open by the rule in `isFolderOpen`, not by comparing tabs as the sections do.
  // `isListed` uses the same rule, so the two agree on whether a folder is active.
  const active = useShell(state => isFolderOpen(state, folder))
  return (
    <RailItem
      label={folderNames[folder.kind] ?? folder.label}
      active={active}
      isTabStop={isTabStop}
      count={folder.unread}
      onPress={() => shell.getState().openFolder(folder)}
    >
      <FolderIcon folder={folder} size={26} />
    </RailItem>
  )
}

/**
 * Folders of other kinds go by their own label.
 */
const folderNames: Partial<Record<CompanyFolder['kind'], string>> = {
  all: 'Alle meldinger',
  portal: 'Kundechat — samtaler fra Marivent-portalen',
}

/** A company's mark, or what the folder is about. */
export function FolderIcon({ folder: { kind, slug, label }, size }: { folder: CompanyFolder; size: number }) {
  // The avatar gets the company's slug where people have their address.
  if (kind === 'company') return <Avatar email={slug} name={label} size={size} />
  // `size` applies to avatars only; the icons stay at 22 whatever the caller asks for.
  return <Icon name={kind === 'portal' ? 'nuvra' : 'chats'} size={22} />
}

/**
 * The item shows no text, so the label is given both as `aria-label` and as `title`. Items with
 * `tabIndex` -1 are skipped by the Tab key but can still take focus from code.
 */
function RailItem({ label, active, isTabStop = false, count = 0, onPress, children }: {
  label: string
  active: boolean
  isTabStop?: boolean
  count?: number
  onPress: () => void
  children: ReactNode
}) {
  return (
    <Pressable
      role="tab"
      className={classes(styles.item, active && styles.active)}
      aria-label={label}
      aria-selected={active}
      tabIndex={active || isTabStop ? 0 : -1}
      hint={count > 0 ? `${count} uleste` : undefined}
      title={label}
      onPress={onPress}
    >
      {children}
      <CountBadge count={count} className={styles.count} />
    </Pressable>
  )
}
