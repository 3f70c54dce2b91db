/** Whoever makes artifact pages from a description. Areas ask `core.pageWriter` and don't know who that is. */
export type PageWriter = (order: PageOrder) => PageAnswer | Promise<PageAnswer>

export type PageOrder = {
  brief: string
  /** The kind of page that is wanted; empty when the writer may choose. */
  recipe: string
  /** The document that the brief wants changed. */
  existing?: PageDocument
}

/** The document inside an artifact page. */
export type PageDocument = Readonly<Record<string, unknown>>

export type PageAnswer =
  /** `corrections`: what the writer had to mend before the page was valid. */
  | { document: PageDocument; corrections?: readonly string[] }
  | { refused: 'rejected' | 'no_proposal' | 'unavailable'; detail?: string }

/**
 * No model runs here. The same description always gets the same page, made of its own words, so that everything around
 * a proposal can be seen and tested.
 */
export const localPageWriter: PageWriter = ({ brief, recipe, existing }) => {
  if (existing) return { document: changed(existing, brief.trim()) }
  const [title = '', ...rest] = partsOf(brief)
  const points = rest.length > 0 ? rest : [title]
  const summary = `Laget av bestillingen, uten noen modell: ${points.length} ${points.length === 1 ? 'del' : 'deler'}.`
  const about = { title, summary }
  switch (recipe) {
    case 'plan':
      return {
        document: { ...about, format: 'plan', tasks: points.map((point, index) => ({ id: `steg-${index + 1}`, title: point })) },
      }
    case 'offer':
      return {
        document: {
          ...about,
          format: 'markdown',
          content: `# Tilbudet gjelder\n${points.map(point => `- ${point}`).join('\n')}\n\n# Pris\nEtter avtale.`,
        },
      }
  }
  const steps = points.map((point, index) => `<details${index ? '' : ' open'}><summary>${index + 1}. ${escaped(point)}</summary><p>Her står mer om «${escaped(point)}».</p></details>`)
  return {
    document: { ...about, format: 'html', kind: 'design', content: `<main><h1>${escaped(title)}</h1>${steps.join('')}</main>` },
    corrections: brief.length > 300 ? ['Siden var for lang.'] : [],
  }
}

/** Adds what was asked for, so that it can be seen. */
function changed(document: PageDocument, request: string): PageDocument {
  const { content, format, tasks } = document
  if (format === 'plan' && Array.isArray(tasks)) {
    return { ...document, tasks: [...(tasks as object[]), { id: `steg-${tasks.length + 1}`, title: request.slice(0, 300) }] }
  }
  const text = typeof content === 'string' ? content : ''
  if (format === 'html') return { ...document, content: text.replace(/(<\/main>)?$/, `<p>${escaped(request)}</p>$1`) }
  return { ...document, content: `${text}\n\n${request}` }
}

const partsOf = (brief: string): string[] =>
  brief.split(/[.:;,\n]+(?=\s|$)|\s[–—]\s/).map(part => part.trim().slice(0, 120)).filter(Boolean).slice(0, 12)

const escaped = (text: string) =>
  text.replace(/[&<>"]/g, character => `&#${character.charCodeAt(0)};`)
