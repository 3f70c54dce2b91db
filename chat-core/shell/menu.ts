/** The sections of the app that the page draws itself, under the names that the server's menu uses. */
export const sectionNames = [
  'chats', 'news', 'inbox', 'meet', 'nuvra', 'admin', 'vault', 'marivent', 'drive', 'artifacts', 'documents', 'vouchers',
  'pay', 'calendar',
] as const

export type SectionName = (typeof sectionNames)[number]

/** What the content area shows: a section of the page's own, or a screen that the server describes. */
export type TabKey = SectionName | 'slack' | `screen:${string}`
