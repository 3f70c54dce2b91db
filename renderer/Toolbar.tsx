import { useEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { errorText } from '../chat-core/api/errorText.ts'
import { buildConversationLink } from '../chat-core/api/refs.ts'
import { artifactShareUrl } from '../chat-core/artifacts/links.ts'
import { shownArtifact } from '../chat-core/artifacts/showing.ts'
import { isMeetingShown } from '../chat-core/meetings/meetingsStore.ts'
import { visibleConversation } from '../chat-core/shell/shell.ts'
import { classes, CountBadge } from '../chat-ui/kit/index.ts'
import { useChat, useStores, type Stores } from '../chat-ui/stores.tsx'
import { getDesktopBridge } from './host.ts'
import styles from './Toolbar.module.css'

/** Answers a text when the person wouldn't see otherwise that it worked. Rejects with one when it didn't. */
type Action = (stores: Stores) => Promise<string | void>

/** `spins`: the drawing turns while the action runs. */
const buttons: readonly { title: string; drawing: string; spins?: boolean; act: Action }[] = [
  {
    title: 'Del',
    drawing: 'M12 15V4M8 8l4-4 4 4M6 11v9h12v-9',
    async act(stores) {
      const artifact = shownArtifact(stores)
      if (artifact) return stores.artifacts.getState().share(artifact)
      const link = shownLink(stores)
      if ((await getDesktopBridge()?.share(link)) !== true) return copy(link)
    },
  },
  {
    title: 'Last inn på nytt',
    drawing: 'M18.5 15A7 7 0 1 1 18 8.5L20 11M20 5v6h-6',
    spins: true,
    async act({ manifests, shell }) {
      await Promise.all([shell.getState().reload(), manifests.getState().load()])
    },
  },
  {
    title: 'Kopier lenke',
    drawing: 'M9.5 8H8a4 4 0 0 0 0 8h1.5M14.5 8H16a4 4 0 0 1 0 8h-1.5M9 12h6',
    act: async stores => copy(shownLink(stores)),
  },
  {
    title: 'Varselinnstillinger',
    drawing: 'M6 16v-5a6 6 0 0 1 12 0v5l1.5 2h-15zM10 21h4',
    async act({ chat, shell }) {
      const isOpen = await getDesktopBridge()?.notificationSettings()
      if (!isOpen && chat.getState().session) shell.getState().show({ kind: 'settings', section: 'varsler' })
    },
  },
]

/** The few buttons in the strip that moves the window. */
export function Toolbar() {
  const stores = useStores()
  const unread = useChat(state => state.unreadTotal)
  const inMeeting = useStore(stores.meetings, isMeetingShown)
  const [notice, showNotice] = useNotice()
  const [running, setRunning] = useState<string | null>(null)

  async function run(title: string, act: Action) {
    setRunning(title)
    try {
      showNotice((await act(stores)) ?? '')
    } catch (failure) {
      showNotice(errorText(failure, 'Det gikk ikke. Prøv igjen.'))
    } finally {
      setRunning(null)
    }
  }
  // It is about what lies under the meeting.
  if (inMeeting) return null
  return (
    <div className={styles.toolbar} role="toolbar" aria-label="Handlinger">
      <span className={classes(styles.notice, notice !== '' && styles.shown)} role="status">{notice}</span>
      {buttons.map(({ title, drawing, spins, act }, index) => (
        <button
          key={title}
          type="button"
          className={classes(styles.button, spins && running === title && styles.running)}
          aria-label={title}
          title={title}
          // Whoever is writing goes on writing.
          onMouseDown={event => event.preventDefault()}
          onClick={() => void run(title, act)}
        >
          <svg width="18" height="18" viewBox="0 0 24 24" aria-hidden>
            <path d={drawing} />
          </svg>
          {index === buttons.length - 1 && <CountBadge count={unread} className={styles.count} />}
        </button>
      ))}
    </div>
  )
}

const NOTICE_MS = 1800

function useNotice() {
  const [notice, setNotice] = useState('')
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  function show(text: string) {
    clearTimeout(timer.current)
    setNotice(text)
    timer.current = setTimeout(() => setNotice(''), NOTICE_MS)
  }
  return [notice, show] as const
}

/** Leads to what is on the screen. */
function shownLink(stores: Stores): string {
  const { session } = stores.chat.getState()
  const artifact = shownArtifact(stores)
  if (session && artifact) {
    return artifactShareUrl(artifact.file.file_id, session.baseUrl, artifact.space.company_slug)
  }
  const conversation = visibleConversation(stores)
  if (!session || !conversation) throw new Error('Åpne en samtale først')
  return buildConversationLink(session.baseUrl, conversation)
}

async function copy(link: string): Promise<string> {
  await navigator.clipboard.writeText(link)
  return 'Lenke kopiert'
}
