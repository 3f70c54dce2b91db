import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { iconComponents, IconProvider } from '../icons/index.ts'
import { ThemeProvider, type Scheme } from '../theme/index.ts'
import { Artifacts } from './Artifacts.tsx'
import { Credit } from './Credit.tsx'
import { Mails } from './Mails.tsx'
import { Meetings } from './Meetings.tsx'
import { MeetingsTab } from './MeetingsTab.tsx'
import { Messages } from './Messages.tsx'
import { Pieces } from './Pieces.tsx'
import { Slack } from './Slack.tsx'
import styles from './gallery.module.css'

/**
 * Every piece of the kit on one page, for development. The address chooses: `?scheme=light` or `dark` forces one
 * scheme, `?both` shows them side by side, `?list` shows the long list alone, `?artifacts` a page of each kind,
 * `?credit` the cards about customers who don't pay, `?mails` what strangers send, `?meetings` the tab with all
 * meetings, `?meeting=three` one of them, `?slack` the section for Slack.
 */
const query = new URLSearchParams(location.search)
const forced = query.get('scheme')
const schemes: (Scheme | undefined)[] =
  forced === 'light' || forced === 'dark' ? [forced] : query.has('both') ? ['light', 'dark'] : [undefined]

const meeting = query.get('meeting')
const pages = { list: Messages, artifacts: Artifacts, credit: Credit, mails: Mails, meetings: MeetingsTab, slack: Slack }
const Page = Object.entries(pages).find(([name]) => query.has(name))?.[1] ?? Pieces
const content = meeting !== null ? <Meetings name={meeting} /> : <Page />

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <IconProvider icons={iconComponents}>
      <div className={styles.panes}>
        {schemes.map(scheme => (
          <ThemeProvider key={scheme ?? 'system'} force={scheme}>
            <div className={styles.pane}>{content}</div>
          </ThemeProvider>
        ))}
      </div>
    </IconProvider>
  </StrictMode>,
)
