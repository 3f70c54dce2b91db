/** Whoever answers questions here. Areas ask `core.assistant` and don't know who that is. */
export type AssistantEngine = (question: Question) => Iterable<AssistantEvent> | AsyncIterable<AssistantEvent>

export type Question = {
  prompt: string
  /** Who asks, and about which company. */
  me: string
  company: string
  /** Empty for a question outside any conversation with the assistant, such as a summary. */
  conversation?: string
  history?: readonly { role: string; text: string }[]
  /** It was said in a call; the answer is read out, and `destinations` are pages that it may open. */
  call?: boolean
  destinations?: readonly { id: string; label: string }[]
  /** What the person is looking at. */
  context?: Readonly<Record<string, unknown>>
}

/** `token` brings text; clients know many more kinds, and leave out those that they don't. */
export type AssistantEvent = { event: string; [field: string]: unknown }

/**
 * No model runs here. The same question always gets the same answer, made of the question's own words, so that
 * everything around an answer can be seen and tested.
 */
export const localAssistant: AssistantEngine = function* ({ prompt }) {
  yield { event: 'thought', label: 'leser spørsmålet' }
  for (const text of answerTo(prompt).split(/(?<=\s)(?=\S)/)) yield { event: 'token', text }
}

function answerTo(prompt: string): string {
  const [, request, draft] = /^Skriv om ([^]*?)\n\nUtkastet:\n([^]*)$/.exec(prompt) ?? []
  if (request && draft) return rewritten(request, draft)
  const [, ...parts] = prompt.split('\n\n')
  const summaries = parts.map(summaryOf).filter(Boolean)
  return summaries.join('\n\n') || `Her er ingen modell, bare et ekko: «${shortened(prompt)}»`
}

/** Changes a draft so that it can be seen what was asked for. */
function rewritten(request: string, draft: string): string {
  if (/til engelsk/.test(request)) return `[en] ${draft}`
  if (/kortere/.test(request)) return /^[^]*?[.!?\n](?=\s|$)/.exec(draft)?.[0].trim() ?? draft
  if (/vennligere/.test(request)) return `Hei, og takk for praten! ${draft}`
  // Every second part is code.
  return draft.split(/(```[^]*?```)/).map((part, index) => (index % 2 ? part : tidied(part))).join('')
}

const tidied = (text: string) =>
  text
    .replaceAll(/(^|[.!?]\s+|\n)\p{Ll}/gu, start => start.toUpperCase())
    // An address would take the full stop for its own.
    .replaceAll(/(?<=^|\s)[\p{L}\d]+(?=\s*$)/gmu, end => `${end}.`)

/** Of lines such as "Jonas Berg: Kommer du?", under the heading that they may have. */
function summaryOf(part: string): string {
  const [heading = '', ...lines] = part.split('\n')
  const said = lines.flatMap(line => {
    const [, name, text] = /^([^:]{1,80}): (.+)$/.exec(line) ?? []
    return name && text && name !== 'Jeg' ? [{ name, text }] : []
  })
  const last = said.at(-1)
  if (!last) return ''
  const question = said.findLast(({ text }) => /\?(\s|$)/.test(text))
  return [
    ...(heading.startsWith('#') ? [heading] : []),
    `- **${last.name}** skrev sist: «${shortened(last.text)}»`,
    question ? `- **Venter på deg:** ${question.name} spør «${shortened(question.text)}»` : '- Ingenting haster.',
  ].join('\n')
}

const shortened = (text: string) => (text.length > 90 ? `${text.slice(0, 90).trimEnd()}…` : text)
