/** The menu of the app: what each company's server asks for, and what becomes of it on the screen. */

const sectionNames = [
  'chats', 'news', 'inbox', 'meet', 'nuvra', 'admin', 'vault', 'marivent',
  'drive', 'artifacts', 'documents', 'vouchers', 'pay', 'calendar',
] as const

/** A section that the page draws itself, under the name that the server's menu uses. */
export type SectionName = (typeof sectionNames)[number]

/** What the content area shows: a section of the page's own, or a screen that the server describes. */
export type TabKey = SectionName | 'slack' | `screen:${string}`

/** Which of the server's screens a key names, or null. */
export const screenSlugOf = (tab: TabKey): string | null => (tab.startsWith('screen:') ? tab.slice('screen:'.length) : null)

/** What must be true of the account and its company before an entry shows. */
export type Capability = 'meetings' | 'admin' | 'vault' | 'drive' | 'documents' | 'vouchers' | 'pay' | 'calendar'
export type Capabilities = Readonly<Partial<Record<Capability, boolean | null>>>

export type Badge = 'chat_unread' | 'news_unread' | 'mail_unread'

export type MenuEntry = {
  tab: TabKey
  label: string
  /** Any name, since a newer server may know icons that we don't. */
  icon: string
  order: number
  /** A group of its own that the server wants for it. */
  section?: string
  badge?: Badge
  requires?: Capability
}

export type Menu = { tabs: readonly MenuEntry[]; drawer: readonly MenuEntry[] }

/** Serves until a company's own menu is here, and wherever it can't be had. */
export const builtInMenu: Menu = {
  tabs: [
    { tab: 'chats', label: 'Meldinger', icon: 'chats', order: 10, badge: 'chat_unread' },
    { tab: 'news', label: 'Zuriruruz', icon: 'news', order: 20, badge: 'news_unread' },
    { tab: 'inbox', label: 'Arbeid', icon: 'inbox', order: 30, badge: 'mail_unread' },
    { tab: 'meet', label: 'Møter', icon: 'meet', order: 40, requires: 'meetings' },
    { tab: 'nuvra', label: 'Nuvra', icon: 'nuvra', order: 50 },
    { tab: 'admin', label: 'Superadmin', icon: 'admin', order: 60, requires: 'admin' },
  ],
  drawer: [
    { tab: 'drive', label: 'Filer', icon: 'drive', order: 35, requires: 'drive' },
    { tab: 'artifacts', label: 'Artifacts', icon: 'artifact', order: 36, requires: 'drive' },
    { tab: 'documents', label: 'Dokumenter', icon: 'documents', order: 37, requires: 'documents' },
    { tab: 'vouchers', label: 'Bilag', icon: 'vouchers', order: 37.5, requires: 'vouchers' },
    { tab: 'pay', label: 'Pay', icon: 'pay', order: 38, requires: 'pay' },
    { tab: 'calendar', label: 'Kalender', icon: 'calendar', order: 39, requires: 'calendar' },
    { tab: 'vault', label: 'Team-hvelv', icon: 'vault', order: 40, requires: 'vault' },
  ],
}

/** The embedded portal is the host's and no server's; it always comes last. */
const portalEntry: MenuEntry = { tab: 'marivent', label: 'Marivent', icon: 'chats', order: 55 }

/** Reads the `menu` of a manifest. A list that is missing is the built-in one. */
export function readMenu(menu: unknown): Menu {
  const { tabs, drawer } = (menu ?? {}) as { tabs?: unknown; drawer?: unknown }
  return {
    tabs: Array.isArray(tabs) ? tabs.flatMap(readEntry) : builtInMenu.tabs,
    drawer: Array.isArray(drawer) ? drawer.flatMap(readEntry) : builtInMenu.drawer,
  }
}

/** Answers one entry, or none for what we don't know: newer servers name sections that this client can't draw. */
function readEntry(value: unknown): MenuEntry[] {
  if (typeof value !== 'object' || !value) return []
  const entry = value as Record<string, unknown>
  const { key, label, icon, order, section, native, screen, badge, requiresCapability } = entry
  if (typeof key !== 'string' || typeof label !== 'string') return []
  const isSection = sectionNames.includes(native as SectionName)
  if (!isSection && (native || typeof screen !== 'string' || !screen)) return []
  return [{
    tab: isSection ? (native as SectionName) : `screen:${screen as string}`,
    label,
    icon: typeof icon === 'string' ? icon : '',
    order: Number.isFinite(order) ? (order as number) : 0,
    ...(typeof section === 'string' && section && !['tabs', 'drawer'].includes(section) && { section }),
    ...(typeof badge === 'string' && { badge: badge as Badge }),
    ...(requiresCapability ? { requires: requiresCapability as Capability } : {}),
  }]
}

export type NavItem = { tab: TabKey; label: string; short: string; icon: string; badge?: Badge }
export type NavSection = { key: string; title: string; items: NavItem[] }

/** The places that somebody can go to: the tabs in their order, and all places with the drawer's in groups. */
export type Navigation = { tabs: readonly MenuEntry[]; sections: readonly NavSection[] }

export function navigationOf(menu: Menu, capabilities: Capabilities, hasPortal: boolean): Navigation {
  const shown = (entries: readonly MenuEntry[]) =>
    entries
      .filter(({ tab, requires }) => tab !== 'marivent' && (!requires || capabilities[requires] === true))
      .sort((a, b) => a.order - b.order)
      .filter(({ tab }, index, all) => all.findIndex(one => one.tab === tab) === index)
  const tabs = [...shown(menu.tabs), ...(hasPortal ? [portalEntry] : [])]
  return { tabs, sections: groupNavigation(tabs, shown(menu.drawer)) }
}

/** Sections that end when the account turns out not to have them. */
const neededFor: Readonly<Partial<Record<TabKey, Capability>>> = {
  admin: 'admin', vault: 'vault', drive: 'drive', artifacts: 'drive', documents: 'documents', vouchers: 'vouchers',
  pay: 'pay',
}
/** Sections that are reached through the menu alone. */
const menuOnly: readonly TabKey[] = ['news', 'inbox', 'meet', 'nuvra', 'marivent']

/** Whether the person can stay in a section after the company, the account or the menu has changed. */
export function canStay(tab: TabKey, { sections }: Navigation, capabilities: Capabilities): boolean {
  const needed = neededFor[tab]
  // Until the answer is here, nobody is sent away.
  if (needed) return capabilities[needed] !== false
  return !menuOnly.includes(tab) || sections.some(({ items }) => items.some(item => item.tab === tab))
}

const sectionTitles: Readonly<Record<string, string>> = { work: 'Arbeid', tools: 'Verktøy', pages: 'Sider' }
const workSections: readonly TabKey[] = ['news', 'inbox', 'meet', 'drive', 'artifacts', 'documents', 'pay', 'calendar']

/** Every place once: in both lists, it has its short name from the tabs and its long one from the drawer. */
function groupNavigation(tabs: readonly MenuEntry[], drawer: readonly MenuEntry[]): NavSection[] {
  const sections = new Map<string, MenuEntry[]>()
  const longNames = new Map(drawer.map(entry => [entry.tab, entry]))
  const isTab = new Set(tabs.map(({ tab }) => tab))
  for (const entry of [...tabs, ...drawer.filter(({ tab }) => !isTab.has(tab))]) {
    if (entry.tab === 'chats') continue
    const key = entry.section ?? sectionOf(entry.tab)
    sections.set(key, [...(sections.get(key) ?? []), entry])
  }
  return [...sections]
    .sort(([a], [b]) => rank(a) - rank(b) || a.localeCompare(b))
    .map(([key, entries]) => ({
      key,
      title: (Object.hasOwn(sectionTitles, key) && sectionTitles[key]) || key,
      items: entries
        .sort((a, b) => a.order - b.order)
        .map(({ tab, label, icon, badge }) => {
          const long = longNames.get(tab)
          return { tab, label: long?.label ?? label, short: label, icon, badge: badge ?? long?.badge }
        }),
    }))
}

const sectionOf = (tab: TabKey) => (tab.startsWith('screen:') ? 'pages' : workSections.includes(tab) ? 'work' : 'tools')

function rank(section: string): number {
  const index = Object.keys(sectionTitles).indexOf(section)
  return index < 0 ? Infinity : index
}
