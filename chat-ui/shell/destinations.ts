/*
 * Gives the assistant two ways into the app's pages: a registry that lists, opens and names the
 * current page, and a handler that tries spoken words on the same list. Both read the menu through
 * a ref, so one registration keeps answering with the navigation of the latest render. The cleanup
 * withdraws both.
 */
import { useLayoutEffect, useRef } from 'react'
import {
  mayMeanSomethingElse, navigateBySpokenName, type NavigationDestination, type NavigationRegistry,
} from '../../chat-core/assistant/navigation.ts'
import type { Navigation, TabKey } from '../../chat-core/shell/menu.ts'
import { useStores } from '../stores.tsx'

/** Tells Nuvra which pages there are, and lets her open them. */
export function useDestinations(navigation: Navigation): void {
  const { assistantNavigation, chat, shell } = useStores()
  const latest = useRef(navigation)
  // Has no dependency list, so it runs after each render, and it stands before the registering
  // effect so that the ref is fresh when that one runs.
  useLayoutEffect(() => {
    latest.current = navigation
  })
  useLayoutEffect(() => {
    const registry: NavigationRegistry = {
      destinations: () => destinationsOf(latest.current),
      open(id) {
        // Settings are an overlay and not a tab, so this one id goes round `setTab`.
        if (id !== 'settings') return shell.getState().setTab(id as TabKey)
        shell.getState().closeMenus()
        shell.getState().show({ kind: 'settings' })
      },
      current: () =>
        shell.getState().overlays.some(({ kind }) => kind === 'settings') ? 'settings' : shell.getState().tab,
      // Changes with server, person, company or filter. A missing part becomes empty: company `a`
      // alone gives `||a|`.
      scope() {
        const { company, session } = chat.getState()
        return [session?.baseUrl, session?.me, company, shell.getState().companyFilter].join('|')
      },
    }
    const stops = [
      assistantNavigation.registerNavigationRegistry(registry),
      assistantNavigation.registerTextNavigationHandler(words => {
        const destinations = registry.destinations()
        // Ambiguous words give null before anything is opened.
        return mayMeanSomethingElse(words, destinations) ? null : navigateBySpokenName(words, destinations, registry.open)
      }),
    ]
    return () => stops.forEach(stop => stop())
  }, [assistantNavigation, chat, shell])
}

const destinationsOf = ({ sections }: Navigation): NavigationDestination[] => [
  { id: 'chats', label: 'Meldinger', aliases: ['samtaler', 'chat'] },
  { id: 'settings', label: 'Innstillinger', aliases: ['settings'] },
  ...sections.flatMap(({ items }) => items.map(({ tab, label, short }) => ({ id: tab, label, aliases: [short] }))),
]
