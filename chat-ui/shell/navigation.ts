import { useEffect, useEffectEvent, useMemo } from 'react'
import { useStore } from 'zustand'
import { hasBank } from '../../chat-core/bank/bankStore.ts'
import { companyFolders, type CompanyFolder } from '../../chat-core/shell/companies.ts'
import { canStay, navigationOf, screenSlugOf, type Badge, type Navigation, type TabKey } from '../../chat-core/shell/menu.ts'
import { useHost } from '../host.tsx'
import { hasGlyph } from '../icons/index.ts'
import { useBank, useChat, useMail, useShell, useStores } from '../stores.tsx'

/** The places that the company's menu names, and that the account may use. */
export function useNavigation(): Navigation {
  const { capabilities, manifests } = useStores()
  const menu = useStore(manifests, state => state.manifest.menu)
  const allowed = useStore(capabilities)
  const { portal } = useHost()
  return useMemo(() => navigationOf(menu, allowed, portal !== undefined), [menu, allowed, portal])
}

/** Leads back to the chats when the current section isn't there for this account and company. */
export function useTabGuard(navigation: Navigation): void {
  const { capabilities, manifests, shell } = useStores()
  const tab = useShell(state => state.tab)
  const home = useChat(state => state.company)
  const known = useStore(capabilities)
  // An open payment may be of another company than the chat's.
  const pay = useBank(state => hasBank(state, home, known.pay))
  const isHere = canStay(tab, navigation, { ...known, pay })
  useEffect(() => {
    if (!isHere) shell.getState().setTab('chats')
  }, [shell, isHere])

  // A page that a server describes ends with its company, unless the menu of the next one has it too.
  const isListed = navigation.sections.some(({ items }) => items.some(item => item.tab === tab))
  const leaveOthers = useEffectEvent(() => {
    if (screenSlugOf(tab) && !isListed) shell.getState().setTab('chats')
  })
  const company = useStore(manifests, state => state.manifest.company)
  useEffect(() => leaveOthers(), [company])
}

export function useCompanyFolders(): CompanyFolder[] {
  const companies = useChat(state => state.companies)
  const conversations = useChat(state => state.conversations)
  const unread = useChat(state => state.unreadTotal)
  const current = useShell(state => state.companyFilter)
  return useMemo(
    () => companyFolders(companies, conversations, { current, unread }),
    [companies, conversations, current, unread],
  )
}

/** How much is new in the places that the menu gives a count. */
export function useBadges(): Readonly<Partial<Record<Badge, number>>> {
  const unread = useChat(state => state.unreadTotal)
  const mail = useMail(state => state.status?.unread_count ?? 0)
  const news = useStore(useStores().feedUnread, state => state.total)
  return useMemo(() => ({ chat_unread: unread, mail_unread: mail, news_unread: news }), [unread, mail, news])
}

/** The menu may name icons that this client doesn't have. */
export function menuIcon({ icon, tab }: { icon: string; tab: TabKey }): string {
  return [icon, tab].find(hasGlyph) ?? 'label'
}
