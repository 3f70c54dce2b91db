/*
 * Reserves a place on the screen, tells the host's portal where it is, and shows a status there
 * until the page is ready. `Panel` joins the account and a counter into a visit, and `usePortal`
 * closes the page and mounts it anew whenever that text changes. What `mount` answers and what
 * `onState` reports both end in one state, which decides whether `Status` is drawn. The place is
 * hidden while something of the app's own has to be seen above it.
 */
import { useEffect, useEffectEvent, useRef, useState, type RefObject } from 'react'
import { useStore } from 'zustand'
import type { PortalBounds, PortalState } from '../../common/records.ts'
import { hasItsCompany } from '../../chat-core/chat/accountChange.ts'
import { isMeetingShown } from '../../chat-core/meetings/meetingsStore.ts'
import { useHost, type PortalHost } from '../host.tsx'
import { PrimaryPillButton, Pressable } from '../kit/index.ts'
import { useReload } from '../shell/reload.ts'
import { SectionMenuButton } from '../shell/TopBar.tsx'
import { useChat, useShell, useStores } from '../stores.tsx'
import { ThemeProvider } from '../theme/index.ts'
import styles from './PortalScreen.module.css'

/** The partner's portal. The desktop lays its page over the place that this screen keeps free for it. */
export function PortalScreen() {
  const { portal } = useHost()
  return portal ? <Panel portal={portal} /> : null
}

function Panel({ portal }: { portal: PortalHost }) {
  const place = useRef<HTMLDivElement>(null)
  // The number itself means nothing; raising it only makes the visit a different one, say from `…
  // 0` to `… 1`.
  const [mounts, setMounts] = useState(0)
  const remount = () => setMounts(count => count + 1)
  // Another server, person or company changes this text, and so ends the visit.
  const account = useChat(state => [state.session?.baseUrl, state.me, state.company].join('|'))
  const isSettled = useChat(hasItsCompany)
  const state = usePortal(portal, place, isSettled ? `${account} ${mounts}` : null, remount)
  const isCovered = useCovered()
  useReload(remount)
  return (
    <div className={styles.screen}>
      <p className={styles.banner} role="note">
        Marivent kundeservice har egen konto og eget selskapsvalg. Valget der gjelder bare Marivent og endrer ikke
        selskapet i Zelto Chat.
      </p>
      {/* The portal is light, whatever the app is. */}
      <ThemeProvider force="light">
        <section className={styles.panel} aria-label="Marivent">
          <header className={styles.header}>
            <SectionMenuButton />
            <div className={styles.title}>
              <h1 className={styles.name}>Marivent</h1>
              <p className={styles.about}>Spør med tekst eller stemme · utfør oppgaver</p>
            </div>
            <Pressable className={styles.reload} aria-label="Last Marivent-chatten på nytt" onPress={remount}>↻</Pressable>
          </header>
          <div ref={place} className={styles.place} hidden={isCovered}>
            {state.state !== 'ready' && <Status state={state} portal={portal} onRetry={remount} />}
          </div>
        </section>
      </ThemeProvider>
    </div>
  )
}

/** What lies over the window would lie under the portal's page. */
function useCovered(): boolean {
  // `Panel` hides the place while any of these holds. `answering` counts besides `incoming`, so
  // the place stays hidden while a call is being answered even if none is left in the list. A
  // minimized voice panel doesn't count.
  const { calls, meetings, voice } = useStores()
  const hasOverlay = useShell(state => state.overlays.length > 0)
  const inMeeting = useStore(meetings, isMeetingShown)
  const rings = useStore(calls, state => state.incoming.length > 0 || state.answering !== null)
  const hasVoicePanel = useStore(voice, state => state.open && !state.minimized)
  return hasOverlay || inMeeting || rings || hasVoicePanel
}

/** Keeps the portal's page in `place` while the screen is shown. Another `visit` begins anew; null waits for one. */
function usePortal(
  portal: PortalHost,
  place: RefObject<HTMLDivElement | null>,
  visit: string | null,
  remount: () => void,
) {
  const [state, setState] = useState<PortalState>(LOADING)
  // `remount` is a new function at every render. As a dependency of the effect it would close and
  // mount the page each time.
  const startAnew = useEffectEvent(remount)
  useEffect(() => {
    const element = place.current
    if (!element || visit === null) return
    // Belongs to this run of the effect, so a late answer to an earlier `mount` can't overwrite
    // the state of the present visit.
    let isCurrent = true
    const show = (news: PortalState) => {
      if (isCurrent) setState(news)
    }
    // Listening starts before `mount`, so news that comes during mounting isn't missed.
    // `connected` is never shown: it raises the counter, which leads to a new visit.
    const stopListening = portal.onState(news => {
      if (!isCurrent) return
      if (news.state === 'connected') startAnew()
      else show(news)
    })
    // Replaces what the last visit left, such as its error, until `mount` answers.
    show(LOADING)
    portal.mount(boundsOf(element)).then(show, () => show({ state: 'error', error: 'Kunne ikke åpne Marivent-chatten.' }))

    // The observer notices only changes of size. The window's resize event also catches an element
    // that has moved but kept its size.
    const follow = () => portal.resize(boundsOf(element))
    const sizes = new ResizeObserver(follow)
    sizes.observe(element)
    addEventListener('resize', follow)
    return () => {
      // Comes first, so that nothing reported while the page closes reaches the state.
      isCurrent = false
      stopListening()
      sizes.disconnect()
      removeEventListener('resize', follow)
      portal.close()
    }
  }, [portal, place, visit])
  // The state may still be that of an earlier visit while the next one waits for its company.
  return visit === null ? LOADING : state
}

const LOADING: PortalState = { state: 'loading', error: '' }

/**
 * The values of a DOMRect are getters on its prototype, so spreading it would give an empty
 * object.
 */
function boundsOf(element: HTMLElement): PortalBounds {
  const { x, y, width, height } = element.getBoundingClientRect()
  return { x, y, width, height }
}

function Status({ state: { state, error }, portal, onRetry }: {
  state: PortalState
  portal: PortalHost
  onRetry: () => void
}) {
  // States without texts of their own get the connecting ones, which have no button. A message in
  // `error` takes the place of the standard text.
  const { heading, text, button } = texts[state] ?? connecting
  // After an error the button mounts the page again; in the other states that have a button, it
  // starts the sign-in.
  const press = state === 'error' ? onRetry : () => portal.signIn()
  return (
    <div className={styles.status}>
      <h2 className={styles.heading}>{heading}</h2>
      <p role="status">{error || text}</p>
      {button && <PrimaryPillButton label={button} onPress={press} />}
    </div>
  )
}

type Texts = { heading: string; text: string; button?: string }

const connecting: Texts = { heading: 'Kobler til Marivent …', text: 'Bruker Zelto-innloggingen din …' }
const texts: Partial<Record<PortalState['state'], Texts>> = {
  connect: {
    heading: 'Koble til Marivent',
    text:
      'Vi fikk ikke koblet Marivent til Zelto-kontoen din automatisk. Logg inn med Marivent-kontoen din, så kommer du '
      + 'tilbake hit for å chatte, bruke stemmen og jobbe med sendingene dine.',
    button: 'Logg inn i Marivent',
  },
  'signing-in': {
    heading: 'Fullfør innloggingen',
    text:
      'Fullfør innloggingen i nettleseren og velg «Åpne Zelto Chat» der. Da fortsetter samtalen her — også om du lukker '
      + 'eller minimerer dette vinduet imens. Innloggingen er gyldig i fem minutter.',
    button: 'Åpne innlogging på nytt',
  },
  error: { heading: 'Kunne ikke åpne chatten', text: connecting.text, button: 'Prøv igjen' },
}
