/*
 * Shows a page made by the assistant inside the answer, with its state, title and body, and a link
 * to the page itself when its address can be resolved. The body is drawn without running its
 * sources, for the company of the assistant's context.
 */
import type { AnswerScreen } from '../../chat-core/assistant/content.ts'
import { assistantPage, isForeignUrl, resolveAnswerUrl, urlHost } from '../../chat-core/assistant/links.ts'
import { CardEyebrow } from '../cards/pieces.tsx'
import { Link } from '../markdown/MarkupText.tsx'
import { ServerScreenBody } from '../serverScreens/ServerScreenBody.tsx'
import { useAssistant } from '../stores.tsx'
import { AnswerCardFrame } from './AnswerCard.tsx'
import styles from './cards.module.css'

/** A page that the assistant has made. */
export function AnswerScreenCard({ screen: { body, published, title, url }, baseUrl }: {
  screen: AnswerScreen
  baseUrl: string
}) {
  const company = useAssistant(state => state.context.client)
  // Empty both when the page has no address and when the address can't be resolved; then there is
  // no link below the body.
  const link = url && resolveAnswerUrl(url, baseUrl)
  // Decides two things: the link names the host it leads to, and the body gets the assistant's own
  // page as `portalHref`, so a foreign address is never passed on as the portal.
  const isForeign = Boolean(url && isForeignUrl(url, baseUrl))
  return (
    <AnswerCardFrame>
      <CardEyebrow text={`Skjermbilde · ${published ? 'publisert' : 'utkast'}`} />
      <h2 className={styles.title}>{title}</h2>
      <ServerScreenBody
        body={body}
        // Whoever wrote what the assistant has read could otherwise call anything with the reader's rights.
        runsSources={false}
        company={company}
        portalHref={link && !isForeign ? link : assistantPage(baseUrl)}
      />
      {link && (
        <Link url={link} className={styles.way}>{isForeign ? `Åpnes hos ${urlHost(link)}` : 'Åpne siden i Zelto'}</Link>
      )}
    </AnswerCardFrame>
  )
}
