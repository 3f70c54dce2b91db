/*
 * Holds the sharing of one page in a sheet with three tabs over a common footer. The dialog makes
 * one sharing store, starts it before the first paint and hands it to whichever tab is open, so
 * access, errors and progress are common to them. Tabs appear once access has been read; until
 * then there is a waiting text or a retry. While the store is busy the tabs can't be switched, so
 * a request ends under the tab that started it.
 */
import { useLayoutEffect, useState } from 'react'
import { useStore } from 'zustand'
import { artifactItemTitle } from '../../../chat-core/artifacts/items.ts'
import { artifactShareUrl } from '../../../chat-core/artifacts/links.ts'
import { createPageSharing, type PageSharingStore } from '../../../chat-core/artifacts/sharing.ts'
import type { OpenArtifact } from '../../../chat-core/artifacts/state.ts'
import { useHost } from '../../host.tsx'
import { Column, ErrorLine, LiveText, OptionChips, PillButton, Row, ScrollArea, Sheet, Text } from '../../kit/index.ts'
import { useChat, useStores } from '../../stores.tsx'
import { AccessTab } from './AccessTab.tsx'
import { MessageTab } from './MessageTab.tsx'
import { PublicTab } from './PublicTab.tsx'
import styles from './sharing.module.css'

/**
 * `as const` keeps the keys as literals, and the type of the `tab` state is taken from them: a new
 * entry here also needs its branch in the dialog.
 */
const tabs = [
  { key: 'access', label: 'Hvem har tilgang' },
  { key: 'message', label: 'Send i melding' },
  { key: 'public', label: 'Del utenfor Zelto' },
] as const

/** Who can open a page, sending it to somebody, and links for everybody. It belongs to one page, account and company. */
export function ShareArtifactDialog({ item, onClose }: { item: OpenArtifact; onClose: () => void }) {
  const { chat } = useStores()
  // Made once for each mount. Another `item` given to a mounted dialog would leave the store on
  // the first page, so the dialog has to be mounted anew for another page.
  const [sharing] = useState(() => createPageSharing(chat, item))
  // Before the tabs show, which can't be changed while access is read.
  useLayoutEffect(() => sharing.getState().begin(), [sharing])
  // Also the key of the scroll area, so a switch mounts the new tab from scratch, with its own
  // scroll position and no leftover local state.
  const [tab, setTab] = useState<(typeof tabs)[number]['key']>('access')
  const busy = useStore(sharing, state => state.busy)
  const error = useStore(sharing, state => state.error)
  const status = useStore(sharing, state => state.status)
  // Without access, a retry is offered only when an error stands and nothing runs. Before the
  // first request there is no error, so the waiting text shows and not the button.
  const hasAccess = useStore(sharing, state => state.access !== null)
  const { clear, loadAccess } = sharing.getState()
  return (
    <Sheet dialog size="wide" role="dialog" title={`Del «${artifactItemTitle(item)}»`} accessibilityLabel="Del artifact" onClose={onClose}>
      <Column gap="lg">
        <OptionChips
          options={tabs}
          value={tab}
          disabled={busy}
          onChange={next => {
            // Error and status stand in the footer below every tab, so they are dealt with before
            // the next tab shows.
            clear()
            setTab(next)
          }}
        />
        {!hasAccess && (busy || !error
          ? <Text as="p" tone="muted">Henter tilgang …</Text>
          : <PillButton icon="refresh" label="Prøv igjen" onPress={() => void loadAccess()} />)}
        {hasAccess && (
          <ScrollArea key={tab} className={styles.middle}>
            {tab === 'access' && <AccessTab sharing={sharing} space={item.space} isAlone={item.sharedDirectly} />}
            {tab === 'message' && <MessageTab sharing={sharing} />}
            {tab === 'public' && <PublicTab sharing={sharing} />}
          </ScrollArea>
        )}
        <footer className={styles.footer}>
          <ErrorLine text={error} />
          <LiveText text={status} />
          <Buttons sharing={sharing} item={item} onClose={onClose} />
        </footer>
      </Column>
    </Sheet>
  )
}

/**
 * This link opens the page inside the workspace for people who already have access, unlike the
 * public link in `PublicTab`.
 */
function Buttons({ sharing, item: { file, space }, onClose }: {
  sharing: PageSharingStore
  item: OpenArtifact
  onClose: () => void
}) {
  const { copyText } = useHost()
  // Without a session there is no base for the address, so the copy button is left out.
  const baseUrl = useChat(state => state.session?.baseUrl)
  // Blocks copying only. The closing button stays usable during a request and when access couldn't
  // be read.
  const isBlocked = useStore(sharing, state => state.busy || !state.access)
  return (
    <>
      <Row wrap gap="sm">
        {copyText && baseUrl && (
          <PillButton
            label="Kopier lenke"
            accessibilityLabel="Kopier lenke til artifact"
            disabled={isBlocked}
            onPress={() => void sharing.getState().copy(
              () => copyText(artifactShareUrl(file.file_id, baseUrl, space.company_slug)),
              'Lenken er kopiert. Den åpner i Zelto på nett og i Zelto Chat; mottakeren må ha tilgang.',
            )}
          />
        )}
        <PillButton label="Lukk deling" onPress={onClose} />
      </Row>
      {copyText && <Text as="p" size="meta" tone="muted">Lenken gir ingen nye tilganger.</Text>}
    </>
  )
}
