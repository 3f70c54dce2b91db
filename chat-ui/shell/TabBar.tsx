/*
 * Draws the sections as a row of tabs and keeps the selected one in view. The selection lives in
 * the shell store, which a press changes through `setTab`; the unread counts come from
 * `useBadges`.
 */
import { useEffect, useRef } from 'react'
import type { MenuEntry } from '../../chat-core/shell/menu.ts'
import { Icon } from '../icons/index.ts'
import { classes, CountBadge, Pressable, Text, walkTabs } from '../kit/index.ts'
import { useShell, useStores } from '../stores.tsx'
import { useBadges } from './navigation.ts'
import styles from './TabBar.module.css'

/** The way between sections at the bottom of a narrow window. */
export function BottomTabBar({ tabs }: { tabs: readonly MenuEntry[] }) {
  const { shell } = useStores()
  const current = useShell(state => state.tab)
  const badges = useBadges()
  // The one tab that the Tab key reaches. If the current section isn't in the bar, the first tab
  // stands in, as otherwise the keyboard would find no way in.
  const reachable = tabs.some(({ tab }) => tab === current) ? current : tabs[0]?.tab
  const bar = useRef<HTMLDivElement>(null)
  // A company may have more tabs than fit.
  useEffect(() => {
    bar.current?.querySelector('[aria-selected=true]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [current])
  return (
    <div ref={bar} className={styles.bar} role="tablist" aria-label="Seksjoner" onKeyDown={walkTabs}>
      {tabs.map(entry => {
        const { tab, label, badge } = entry
        // An entry that names no badge counts as 0 and gets no hint about unread items.
        const count = (badge && badges[badge]) ?? 0
        return (
          <Pressable
            key={tab}
            role="tab"
            className={classes(styles.tab, tab === current && styles.selected)}
            aria-label={label}
            aria-selected={tab === current}
            tabIndex={tab === reachable ? 0 : -1}
            hint={count > 0 ? `${count} uleste` : undefined}
            onPress={() => shell.getState().setTab(tab)}
          >
            <span className={classes(styles.icon, tab === 'nuvra' && styles.assistant)}>
              <Icon name={tabIcon(entry)} size={22} />
              <CountBadge count={count} className={styles.count} />
            </span>
            <Text lines={1} className={styles.label}>{tab === 'admin' ? 'Admin' : label}</Text>
          </Pressable>
        )
      })}
    </div>
  )
}

/** The icons that a menu may ask for here. */
const tabIcons = [
  'chats', 'news', 'inbox', 'meet', 'nuvra', 'admin', 'vault', 'drive', 'folder', 'company', 'compose', 'invite',
  'add-account', 'mute', 'saved', 'label', 'star', 'file', 'external', 'filter', 'mail-open', 'check-circle', 'clock',
]
/**
 * Tries the entry's icon, then the name of its tab, and settles for `label`. An entry with an
 * unlisted icon and the tab `drive` thus gets the `drive` icon.
 */
const tabIcon = ({ icon, tab }: MenuEntry) => [icon, tab].find(name => tabIcons.includes(name)) ?? 'label'
