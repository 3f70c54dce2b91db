/*
 * Puts each sample mail into a `MailHtmlFrame` of its own under its name, to show how the frame
 * copes with links, heights and hostile markup. Links the frame passes to the host aren't opened
 * but written to `opened`.
 */
import { MailHtmlFrame } from '../mail/frame/MailHtmlFrame.tsx'
import { hostileMails } from '../mail/testing/hostileMails.ts'
import { HostProvider } from '../host.tsx'
import { StoresProvider, type Stores } from '../stores.tsx'
import { createNoticeStore } from '../../chat-core/notices/notices.ts'
import { Text } from '../kit/index.ts'
import styles from './gallery.module.css'

/**
 * Only as much of the stores as is given here: the chat has nothing but `getState`, and its
 * session is null.
 */
const stores = { notices: createNoticeStore(), chat: { getState: () => ({ session: null }) } } as unknown as Stores
const opened: string[] = []
// The window gets the same array that `openLink` pushes to, so a script can read the addresses.
// Replacing the array would break that tie.
Object.assign(window, { opened })
const host = { openLink: async (address: string) => void opened.push(address) }

const LINKS = `<a href="https://firma.example/a">Lenke</a> <a href="//firma.example/b">Uten skjema</a>
  <a href="mailto:kari@firma.example">Skriv</a> <a href="javascript:alert(1)">Skript</a> <a href="/env/stage/api/me">Hit</a>
  <a href="#ned">Ned</a><p><img width="100" height="40" usemap="#kart" alt="Kart"
  src="data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==">
  <map name="kart"><area shape="rect" coords="0,0,100,100" href="https://firma.example/kart" alt="Felt"></map></p>`

/**
 * Its least height is that of the frame around it, so the two depend on each other. Opening the
 * details adds 200 pixels more.
 */
const TALL = `<!doctype html><html><head><style>html, body { height: 100% } .page { min-height: 100vh; padding: 20px }</style></head>
  <body><div class="page"><div style="height: 300px">Høy</div><details><summary>Mer</summary>
  <div style="height: 200px">Innhold</div></details></div></body></html>`

/** Mails from people who mean no good, and some that are only difficult. */
export function Mails() {
  // With `||`, an empty `spy` falls back to the default as well.
  const spy = new URLSearchParams(location.search).get('spy') || 'https://tracker.zelto.localhost'
  const mails = [['ordinary', LINKS], ['tall', TALL], ...hostileMails(spy)] as const
  return (
    <HostProvider host={host}>
      <StoresProvider stores={stores}>
        <main className={styles.mails}>
          {mails.map(([name, html]) => (
            <section key={name} aria-label={name}>
              <Text as="h2" size="meta">{name}</Text>
              <MailHtmlFrame html={html} subject={name} />
            </section>
          ))}
        </main>
      </StoresProvider>
    </HostProvider>
  )
}
