/**
 * What a message can look like beside its words. A bubble asks each face in turn, and the first that answers has it.
 * To show a new kind of message, write its view, and add a function to `faces` (for a whole message) or to `fenceFaces`
 * (for what stands between two fences). No bubble has to change.
 */
import type { ReactNode } from 'react'
import type { Message } from '../../../chat-core/api/types.ts'
import type { ComposerPrefs } from '../../../chat-core/profile/preferences.ts'
import { parseContactMessage } from '../../../chat-core/text/contactCard.ts'
import type { MessagePart } from '../../../chat-core/text/markup.ts'
import { CodeBlock } from '../../cards/CodeBlock.tsx'
import { parseLocationMessage } from '../../../chat-core/text/place.ts'
import { LinkPreviewBox } from './LinkPreviewBox.tsx'
import { SharedContactCard } from './SharedContactCard.tsx'
import { SharedPlace } from './SharedPlace.tsx'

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
  /** Takes the full width and draws its own frame. */
  wide?: boolean
}

export type Face = (source: FaceSource) => FaceView | null

type Code = Extract<MessagePart, { kind: 'code' }>
export type FenceFace = (code: Code) => { view: ReactNode; wide?: boolean } | null

const place: Face = ({ message, text, mine }) => {
  const shared = parseLocationMessage(text)
  return shared && { text: '', view: <SharedPlace place={shared} message={message} mine={mine} /> }
}

const contact: Face = ({ text, mine }) => {
  const shared = parseContactMessage(text)
  return shared && { text: '', view: <SharedContactCard contact={shared} mine={mine} /> }
}

const linkPreview: Face = ({ message: { link_preview: preview }, text, preferences }) => {
  const isTold = preview?.url && (preview.title || preview.description)
  return isTold && preferences.linkPreviews ? { text, view: <LinkPreviewBox preview={preview} /> } : null
}

const faces: readonly Face[] = [place, contact, linkPreview]

const fenceFaces: readonly FenceFace[] = [
  ({ code, language }) => ({ view: <CodeBlock code={code} language={language} /> }),
]

/** Plain words are a face too. */
export const faceOf = (source: FaceSource): FaceView => firstOf(faces, source) ?? { text: source.text, view: null }

export const fenceFaceOf = (code: Code) => firstOf(fenceFaces, code)!

function firstOf<Source, View>(candidates: readonly ((source: Source) => View | null)[], source: Source): View | null {
  for (const candidate of candidates) {
    const view = candidate(source)
    if (view) return view
  }
  return null
}
