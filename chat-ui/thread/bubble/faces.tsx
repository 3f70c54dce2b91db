/**
 * What a message can look like beside its words. A bubble asks each face in turn, and the first that answers has it.
 * To show a new kind of message, write its view, and add a function to `faces` (for a whole message) or to `fenceFaces`
 * (for what stands between two fences). No bubble has to change.
 */
import type { ReactNode } from 'react'
import type { LinkPreview, Message } from '../../../chat-core/api/types.ts'
import { sanitizeCard } from '../../../chat-core/cards/card.ts'
import { parseAuthoredCard, parseSocialPost } from '../../../chat-core/cards/fences.ts'
import { parseApprovalLink, parseOrderOrTaskLink, parsePaymentLink } from '../../../chat-core/cards/links.ts'
import { creditAlertCustomerLink, parseCreditAlert, parseCreditCaseLink, parseCreditCustomerLink } from '../../../chat-core/credit/alerts.ts'
import type { ComposerPrefs } from '../../../chat-core/profile/preferences.ts'
import { parseContactMessage, wordsBelowContact } from '../../../chat-core/text/contactCard.ts'
import { withoutLink } from '../../../chat-core/text/links.ts'
import { isCardLanguage, type MessagePart } from '../../../chat-core/text/markup.ts'
import { parseLocationMessage, wordsBelowPlace } from '../../../chat-core/text/place.ts'
import { ApprovalCard } from '../../cards/ApprovalCard.tsx'
import { CardDraft } from '../../cards/CardDraft.tsx'
import { CodeBlock } from '../../cards/CodeBlock.tsx'
import { PaymentCard } from '../../cards/PaymentCard.tsx'
import { SocialPostCard } from '../../cards/SocialPostCard.tsx'
import { CreditCaseCard } from '../../credit/CreditCaseCard.tsx'
import { CreditCustomerCard } from '../../credit/CreditCustomerCard.tsx'
import { LinkPreviewBox } from './LinkPreviewBox.tsx'
import { CardPlace, companyOfMessage, MessageCard } from './MessageCard.tsx'
import { SharedContactCard } from './SharedContactCard.tsx'
import { SharedPlace } from './SharedPlace.tsx'
import { WorkLink } from './WorkLink.tsx'

export type FaceSource = {
  message: Message
  /** What the reader sees: the message's body or its translation. */
  text: string
  /** The first link in it, or ''. */
  link: string
  mine: boolean
  /** The signed-in environment, or ''. */
  baseUrl: string
  preferences: ComposerPrefs
}

export type FaceView = {
  /** The words that are still to be read above the view. */
  text: string
  view: ReactNode
  /** Takes the full width and draws its own frame. No preview stands below. */
  wide?: boolean
  /** Says all that a preview of its link could. */
  alone?: boolean
}

export type Face = (source: FaceSource) => FaceView | null

type Code = Extract<MessagePart, { kind: 'code' }>
export type FenceFace = (code: Code, baseUrl: string) => ReactNode

const card: Face = ({ message, baseUrl }) => {
  const sent = message.card ? sanitizeCard(message.card, baseUrl) : null
  return sent && { text: '', view: <MessageCard message={message} card={sent} />, wide: true }
}

const place: Face = ({ message, text, mine }) => {
  const shared = parseLocationMessage(text)
  return shared && { text: wordsBelowPlace(text), view: <SharedPlace place={shared} message={message} mine={mine} /> }
}

const contact: Face = ({ text, mine }) => {
  const shared = parseContactMessage(text)
  return shared && { text: wordsBelowContact(text, shared), view: <SharedContactCard contact={shared} mine={mine} /> }
}

const approval: Face = ({ message, text, link, baseUrl }) => {
  const found = link ? parseApprovalLink(link, baseUrl) : null
  if (!found) return null
  // The server puts this line above the link.
  const words = withoutLink(text, link).replace(/Godkjenn eller avvis:[^\S\n]*$/m, '').trim()
  return { text: words, view: <ApprovalCard link={found} place={companyOfMessage(message)} />, alone: true }
}

const creditCase: Face = ({ message, text, link, baseUrl }) => {
  const found = link ? parseCreditCaseLink(link, baseUrl) : null
  if (!found) return null
  const words = withoutLink(text, link).replace(/Avgjør i Zelto:[^\S\n]*$/m, '').trim()
  const view = <CardPlace message={message}><CreditCaseCard link={found} place={companyOfMessage(message)} /></CardPlace>
  return { text: words, view, alone: true }
}

const payment: Face = ({ message, text, link, baseUrl }) => {
  const found = link ? parsePaymentLink(link, baseUrl) : null
  return found && { text: withoutLink(text, link), view: <PaymentCard link={found} place={companyOfMessage(message)} /> }
}

const creditAlert: Face = ({ message, text, link, baseUrl }) => {
  const linked = link ? parseCreditCustomerLink(link, baseUrl) : null
  const found = linked ?? creditAlertCustomerLink(text, baseUrl)
  const alert = found && parseCreditAlert(linked ? withoutLink(text, link) : text)
  if (!alert) return null
  const view = (
    <CardPlace message={message}>
      <CreditCustomerCard link={found} alert={alert} place={companyOfMessage(message)} />
    </CardPlace>
  )
  return { text: '', view, wide: true }
}

const taskOrOrder: Face = ({ message, text, link, baseUrl }) => {
  const isWork = (url: string | undefined) => Boolean(url && parseOrderOrTaskLink(url, baseUrl))
  const told = message.link_preview
  const preview: Pick<LinkPreview, 'url' | 'title' | 'description'> | null = isWork(told?.url)
    ? told!
    : isWork(link) ? { url: link, title: withoutLink(text, link).slice(0, 120) } : null
  return preview && { text: withoutLink(text, preview.url), view: <WorkLink message={message} preview={preview} /> }
}

const linkPreview: Face = ({ message: { link_preview: preview }, text, preferences }) => {
  const isTold = preview?.url && (preview.title || preview.description)
  return isTold && preferences.linkPreviews ? { text, view: <LinkPreviewBox preview={preview} /> } : null
}

const faces: readonly Face[] = [card, place, contact, approval, creditCase, payment, creditAlert]

/** What stands where there is no face, and also below one that leaves room for it. */
const previews: readonly Face[] = [taskOrOrder, linkPreview]

const fenceFaces: readonly FenceFace[] = [
  ({ code, language }) => {
    const post = isCardLanguage(language) ? parseSocialPost(code) : null
    return post && <SocialPostCard post={post} />
  },
  ({ code, language }, baseUrl) => {
    const draft = isCardLanguage(language) ? parseAuthoredCard(code, baseUrl) : null
    return draft && <CardDraft code={code} card={draft} />
  },
  ({ code, language }) => <CodeBlock code={code} language={language} />,
]

/** Plain words are a face too. */
export function faceOf(source: FaceSource): FaceView {
  const face = firstOf(faces, face => face(source))
  if (face?.wide || face?.alone) return face
  const preview = firstOf(previews, face => face(source))
  if (!face) return preview ?? { text: source.text, view: null }
  return preview ? { text: face.text, view: <>{face.view}{preview.view}</> } : face
}

export const fenceFaceOf = (code: Code, baseUrl: string) => firstOf(fenceFaces, face => face(code, baseUrl))

function firstOf<Candidate, View>(
  candidates: readonly Candidate[],
  ask: (candidate: Candidate) => View | null,
): View | null {
  for (const candidate of candidates) {
    const view = ask(candidate)
    if (view) return view
  }
  return null
}
