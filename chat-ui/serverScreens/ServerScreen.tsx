import { useCallback, useState } from 'react'
import { ZeltoHttpError, type ApiClient } from '../../chat-core/api/client.ts'
import { fetchServerScreen } from '../../chat-core/api/chatApp.ts'
import { errorText } from '../../chat-core/api/errorText.ts'
import { makeRef } from '../../chat-core/api/refs.ts'
import { readServerScreen } from '../../chat-core/serverScreens/nodes.ts'
import { shownCompany } from '../../chat-core/shell/companies.ts'
import { Middle, PillButton, ScrollArea, Spinner, splitWidth, useWindowSize } from '../kit/index.ts'
import { useRecovery, useReload } from '../shell/reload.ts'
import { SectionTitleBar } from '../shell/TopBar.tsx'
import { useChat, useShell, useStores } from '../stores.tsx'
import styles from './ServerScreen.module.css'
import { ServerScreenBody } from './ServerScreenBody.tsx'
import { useLoaded } from './useLoaded.ts'

/** A page of the company that the conversations are narrowed to, else of the selected one. */
export function ServerScreen({ slug }: { slug: string }) {
  const { chat } = useStores()
  const filter = useShell(state => state.companyFilter)
  const selected = useChat(state => state.company)
  const adoption = useChat(state => state.adoption)
  const asked = shownCompany(filter, selected)
  const [tries, setTries] = useState(0)
  const load = useCallback(
    () => fetchPage(chat.getState().client, [...new Set([asked, selected])], slug),
    // oxlint-disable-next-line react/exhaustive-deps -- Another account has other pages, and so may a second try.
    [chat, adoption, asked, selected, slug, tries],
  )
  const answer = useLoaded(load)
  // A narrow window has no rail: the title also leads to the menu there.
  const isWide = useWindowSize().width >= splitWidth
  useReload(() => setTries(tries + 1))
  useRecovery(() => answer !== null && 'error' in answer, () => setTries(tries + 1))

  if (!answer) return <Middle className={styles.middle}><Spinner size={28} label="Henter siden" /></Middle>
  if ('error' in answer) {
    return (
      <Middle className={styles.middle}>
        <p role="alert">{errorText(answer.error, 'Kunne ikke hente siden')}</p>
        <PillButton label="Prøv igjen" onPress={() => setTries(tries + 1)} />
      </Middle>
    )
  }
  const { company, title, body, portalHref } = answer.value
  return (
    <ScrollArea className={styles.scroller}>
      {!isWide && <SectionTitleBar title={title} />}
      <div className={styles.page}>
        {isWide && title && <h1 className={styles.title}>{title}</h1>}
        <ServerScreenBody
          // Each page begins with its first tabs, and has its own failure.
          key={`${company} ${slug}`}
          body={body}
          runsSources
          company={company}
          portalHref={portalHref}
          onOpenConversation={id => void chat.getState().openConversation(makeRef(company, id))}
        />
      </div>
    </ScrollArea>
  )
}

/** The menu is the selected company's, so that one has the page when the company that the lists show has none. */
async function fetchPage(client: ApiClient, companies: readonly string[], slug: string) {
  const [company = '', ...others] = companies
  try {
    return { company, ...readServerScreen(await fetchServerScreen(client, company, slug)) }
  } catch (error) {
    const isMissing = error instanceof ZeltoHttpError && error.status === 404
    if (isMissing && others.length > 0) return fetchPage(client, others, slug)
    throw error
  }
}
