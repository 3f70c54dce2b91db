/*
 * Merges the stored messages of the open conversation with the lines of the voice session into one
 * list of plain rows and draws them. The rows are memoised strings, so while one answer grows the
 * others need no new render. A new list makes the caller's onChange run after the render, and a
 * hidden live text receives the whole answer, left empty while the section's own tab is open.
 */
import { memo, useEffect, useMemo } from 'react'
import { useStore } from 'zustand'
import type { AssistantMessage } from '../../../chat-core/api/assistant.ts'
import { readableText } from '../../../chat-core/assistant/content.ts'
import type { AssistantState, TranscriptLine } from '../../../chat-core/assistant/state.ts'
import { isCalling } from '../../../chat-core/assistant/voice/state.ts'
import { useEachFrame } from '../../eachFrame.ts'
import { LiveText } from '../../kit/index.ts'
import { MarkdownView } from '../../markdown/MarkdownView.tsx'
import { useShell, useStores } from '../../stores.tsx'
import { useWholeAnswer } from '../wholeAnswer.ts'
import styles from './panel.module.css'

/**
 * With no active conversation, messages falls back to one shared array. A fresh [] at each read
 * would count as a change, so the memo in Rows would build new rows and onChange would run again
 * for nothing.
 */
const read = ({ active, streaming }: AssistantState) => ({ messages: active?.messages ?? noMessages, streaming })
const noMessages: readonly AssistantMessage[] = []

/** The open conversation, with what is being said now. */
export function Rows({ hint, onChange }: { hint: boolean; onChange: () => void }) {
  const { assistant, voice } = useStores()
  const { messages, streaming } = useEachFrame(assistant, read)
  const lines = useStore(voice, state => state.lines)
  const isLive = useStore(voice, isCalling)
  const isInSection = useShell(state => state.tab === 'nuvra')
  const heard = useWholeAnswer(messages, streaming)
  const rows = useMemo(() => rowsOf(messages, lines), [messages, lines])
  useEffect(onChange, [onChange, rows])
  return (
    <>
      {rows.length === 0 && hint && <p className={styles.hint}>{isLive ? examples : invitation}</p>}
      {rows.map(({ id, role, text, error }, index) => (
        <Row
          key={id}
          role={role}
          text={text || (streaming && index === rows.length - 1 ? '…' : '')}
          error={error}
        />
      ))}
      {/* The section reads it out too. */}
      <LiveText hidden text={isInSection ? '' : heard} />
    </>
  )
}

const invitation = 'Skriv eller trykk Snakk. Du fortsetter i samme samtale når du bytter.'
const examples =
  'Prøv «hva er nytt?», «hva sa Jonas sist?», «åpne samtalen med Marte» eller «svar Jonas at jeg tar det i morgen».'

type RowContent = { id: string; role: TranscriptLine['role']; text: string; error: string }

/** What is being said is newer than all that was kept, and takes the place of its own copies. */
function rowsOf(messages: readonly AssistantMessage[], lines: readonly TranscriptLine[]): RowContent[] {
  // The ids being said win over stored ones. With messages a, b and lines b, c the result is a, b,
  // c, where b has the text of the line.
  const said = new Set(lines.map(({ id }) => id))
  // A stored role other than 'user' is drawn as the assistant, and so goes through Markdown. Lines
  // keep the role they came with.
  const kept = messages.filter(({ id }) => !said.has(id)).map(({ id, role, text, error }): RowContent =>
    ({ id, role: role === 'user' ? 'user' : 'assistant', text: readableText(text), error: readableText(error) }))
  return [...kept, ...lines.map(line => ({ ...line, error: '' }))]
}

const names = { user: 'Du', app: 'Zelto', assistant: 'Nuvra' } as const

const Row = memo(function Row({ role, text, error }: Omit<RowContent, 'id'>) {
  return (
    <article className={styles[role]} aria-label={names[role]}>
      <span className={styles.name} aria-hidden>{names[role]}</span>
      {role === 'assistant' ? <MarkdownView text={text} /> : <p className={styles.words}>{text}</p>}
      {error && <p className={styles.failure} role="alert">{error}</p>}
    </article>
  )
})
