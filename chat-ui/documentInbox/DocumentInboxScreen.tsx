import { useEffect, useState } from 'react'
import { inboxTabs } from '../../chat-core/api/documentInbox.ts'
import { isInboxEmpty } from '../../chat-core/documents/inboxStore.ts'
import { ErrorLine, ListScreen, SearchField, TabStrip, Text, useKeys } from '../kit/index.ts'
import { useAppActive, useInterval } from '../shell/activity.ts'
import { CompanyFilterButton } from '../shell/CompanyFilterButton.tsx'
import { useCompanyChoice } from '../shell/companyChoice.ts'
import { useRecovery, useReload } from '../shell/reload.ts'
import { SectionTitleBar } from '../shell/TopBar.tsx'
import { useChat, useInbox, useStores } from '../stores.tsx'
import styles from './inbox.module.css'
import { InboxDetail } from './InboxDetail.tsx'
import { InboxList } from './InboxList.tsx'
import { UploadBar } from './uploads.tsx'

const inboxAutoRefreshMs = 20_000
/** As wide as most counts, so that the tabs stay in their places. */
const noCountYet = '\u2007\u2007'

/** The papers that came to a company, and what was read from them. */
export function DocumentInboxScreen() {
  const { documentInbox } = useStores()
  const [company, chooseCompany] = useCompanyChoice()
  const adoption = useChat(state => state.adoption)
  const openId = useInbox(state => state.openId)
  const isReading = useInbox(state => state.counts.in_progress > 0 && state.busy === null)
  const isActive = useAppActive()
  const { close, keepFresh, refresh, show } = documentInbox.getState()
  useEffect(() => void show(company), [show, company, adoption])
  useInterval(company !== '' && isActive && isReading, inboxAutoRefreshMs, keepFresh)
  useReload(() => refresh())
  useRecovery(() => company !== '' && documentInbox.getState().error !== null, () => refresh({ quiet: true }))
  useKeys({ Escape: close }, { active: openId !== null })
  return (
    <ListScreen
      className={styles.list}
      isCovered={openId !== null}
      list={
        <>
          <SectionTitleBar title="Dokumentinnboks" />
          <Toolbar company={company} onCompany={chooseCompany} />
          <InboxList />
        </>
      }
    >
      {openId !== null && <InboxDetail key={openId} />}
    </ListScreen>
  )
}

function Toolbar({ company, onCompany }: { company: string; onCompany: (company: string) => void }) {
  const { documentInbox } = useStores()
  const adoption = useChat(state => state.adoption)
  const hasChoice = useChat(state => state.companies.length > 1)
  const tab = useInbox(state => state.tab)
  const counts = useInbox(state => state.counts)
  const countsKnown = useInbox(state => state.countsKnown)
  const error = useInbox(state => state.error)
  const isEmpty = useInbox(isInboxEmpty)
  return (
    <div className={styles.toolbar}>
      {hasChoice && (
        <CompanyFilterButton
          mode="filter"
          allowAll={false}
          value={company}
          title="Vis dokumenter fra"
          hint="Innboksen tilhører ett selskap. Velg hvilket."
          onSelect={onCompany}
        />
      )}
      <TabStrip
        tabs={inboxTabs.map(({ key, label }) => ({ key, label: `${label} ${countsKnown ? counts[key] : noCountYet}` }))}
        value={tab}
        onChange={documentInbox.getState().setTab}
      />
      <InboxSearchField key={`${adoption} ${company}`} />
      {!isEmpty && <UploadBar />}
      <ErrorLine text={error} onRetry={company ? () => void documentInbox.getState().refresh() : undefined} />
      {counts.in_progress > 0 && (
        <Text as="p" size="meta" tone="muted">Oppdateres automatisk mens dokumenter leses.</Text>
      )}
    </div>
  )
}

/** Searches on Enter, and shows everything again as soon as it is emptied. */
function InboxSearchField() {
  const { documentInbox } = useStores()
  const [text, setText] = useState(documentInbox.getState().q)
  const search = (words: string) => documentInbox.getState().setQuery(words.trim().slice(0, 200))
  return (
    <form
      role="search"
      onSubmit={event => {
        event.preventDefault()
        search(text)
      }}
    >
      <SearchField
        aria-label="Søk i dokumentinnboksen"
        placeholder="Filnavn, avsender eller tittel"
        enterKeyHint="search"
        value={text}
        onChange={words => {
          setText(words)
          if (!words && documentInbox.getState().q) search('')
        }}
      />
    </form>
  )
}
