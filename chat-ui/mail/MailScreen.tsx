/*
 * Lays out folders, list and reading pane side by side as far as the measured width allows, and
 * adds composer, folder drawer and snackbar when they are due. It holds no mail itself: the panes
 * read the mail store on their own, and this component picks which of them are mounted from the
 * connection, the open thread and the pane count. It also tells the store when the screen is
 * entered and left.
 */
import { useEffect, useRef, type ReactNode } from 'react'
import type { MailState } from '../../chat-core/mail/state.ts'
import { classes, PillButton, useKeys, useWidth } from '../kit/index.ts'
import { useOpenLink } from '../openLink.ts'
import { useRecovery, useReload } from '../shell/reload.ts'
import { useChat, useMail, useStores } from '../stores.tsx'
import { MailComposer } from './writing/MailComposer.tsx'
import { MailFolderDrawer, MailFolderNav } from './MailFolderNav.tsx'
import styles from './mail.module.css'
import { MailSnackbar } from './MailSnackbar.tsx'
import { MailThreadList } from './MailThreadList.tsx'
import { MailThreadView } from './reading/MailThreadView.tsx'
import { MailEmptyState } from './widgets.tsx'

/** The person's own mail, in as many panes as there is room for. */
export function MailScreen({ brand }: { brand?: ReactNode }) {
  const { mail } = useStores()
  const pane = useRef<HTMLDivElement>(null)
  const width = useWidth(pane)
  // At 700 px there are two panes, list and reading, and the folders move into the drawer. From
  // 900 px the folders get a column, and hasMenu and hasCompose turn off in the list, since that
  // column offers both.
  const panes = width >= 900 ? 3 : width >= 640 ? 2 : 1
  const adoption = useChat(state => state.adoption)
  // Only an explicit false counts as not connected. While the status is still unknown the panes
  // are drawn, so the invitation to connect doesn't flash up at the start.
  const isConnected = useMail(state => state.status?.connected !== false)
  const hasThread = useMail(state => state.activeThread !== null)
  const drawerOpen = useMail(state => state.drawerOpen)
  const composeKey = useMail(state => state.compose?.key)

  // enter() hands back its own undoing, which runs on unmount and also before the effect runs
  // again. A change of adoption therefore leaves and enters anew, and then asks for a refresh if
  // the mail is stale.
  useEffect(() => {
    const exit = mail.getState().enter()
    void mail.getState().refreshIfStale()
    return exit
  }, [mail, adoption])
  useReload(() => mail.getState().refresh())
  useRecovery(() => hasFailed(mail.getState()), () => mail.getState().refresh())
  useKeys({ Escape: () => mail.getState().back() })

  const list = (
    <div className={classes(styles.list, panes === 1 && styles.whole)} style={{ width: width >= 1100 ? 380 : 340 }}>
      <MailThreadList hasMenu={panes < 3} isWide={panes > 1} hasCompose={panes < 3} />
    </div>
  )
  return (
    <div ref={pane} className={styles.screen}>
      {!isConnected
        ? <NotConnected />
        : (
          // What the composer covers can't be reached.
          <div className={styles.panes} inert={panes === 1 && composeKey !== undefined}>
            {panes === 3 && (
              <div className={styles.folders}>
                <MailFolderNav onCompose={() => mail.getState().startCompose()} />
              </div>
            )}
            {(panes > 1 || !hasThread) && list}
            {(panes > 1 || hasThread) && (
              <div className={styles.reading}>
                {hasThread
                  ? <MailThreadView onBack={panes === 1 ? () => mail.getState().close() : undefined} />
                  : (
                    <MailEmptyState
                      framed
                      icon="mail-open"
                      title="Ingen samtale er valgt"
                      text="Velg en e-post i listen til venstre, eller skriv en ny."
                    />
                  )}
              </div>
            )}
          </div>
        )}
      {drawerOpen && panes < 3 && <MailFolderDrawer brand={brand} />}
      {composeKey !== undefined && <MailComposer key={composeKey} floating={panes > 1} />}
      <MailSnackbar hasButton={panes < 3} />
    </div>
  )
}

/** A list of last time that nothing has followed is a failure, too. */
const hasFailed = ({ error, fromCache, loading }: MailState) => !loading && (error !== null || fromCache)

/**
 * The button needs the session's base URL to build its link, so without one only the text is
 * shown.
 */
function NotConnected() {
  const baseUrl = useChat(state => state.session?.baseUrl)
  const openLink = useOpenLink()
  return (
    <MailEmptyState
      icon="inbox"
      title="Ingen e-post koblet til"
      text="Koble til Gmail under Innboks på nettet, så dukker e-posten opp her — på telefonen og på Mac-en."
    >
      {baseUrl && (
        <PillButton icon="external" label="Åpne Innboks på nettet" onPress={() => void openLink(`${baseUrl}/inbox`)} />
      )}
    </MailEmptyState>
  )
}
