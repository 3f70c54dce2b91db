/** Two people write in one markdown text: what each has changed in chapters of their own is joined. */

/** `clash` names the chapter that both have changed; '' where no single one can be named. */
export type Joined = { text: string } | { clash: string }

type Chapter = {
  /** Its heading below those above it; '' for what stands before the first one. */
  path: string
  text: string
  /** The blank lines after it, which say nothing. */
  end: string
}

/** Refuses whatever isn't sure to keep each word of both once and in its place. */
export function joinChapters(begun: string, written: string, newest: string): Joined {
  const [before, own, theirs] = [begun, written, newest].map(chaptersOf) as [Chapter[], Chapter[], Chapter[]]
  const [old, mine, others] = [before, own, theirs].map(chapters => new Map(chapters.map(one => [one.path, one])))
  if (old!.size < before.length || mine!.size < own.length || others!.size < theirs.length) return { clash: '' }

  const joined = new Map<string, Chapter>()
  /** What both have changed alike, and whether each has changed something else, too. */
  const changed = { alike: null as string | null, here: false, there: false }
  for (const path of new Set([...old!.keys(), ...others!.keys(), ...mine!.keys()])) {
    const [was, here, there] = [old!, mine!, others!].map(chapters => chapters.get(path))
    const isSame = here?.text === there?.text
    const isMine = !isSame && here?.text !== was?.text
    if (isMine && there?.text !== was?.text) return { clash: nameOf(path) }
    if (isSame && here?.text !== was?.text) changed.alike ??= nameOf(path)
    else if (!isSame) changed[isMine ? 'here' : 'there'] = true
    const kept = isMine ? here : there
    if (kept) joined.set(path, kept)
  }
  // A paragraph that both have moved, each to another chapter, would stand twice.
  if (changed.alike !== null && changed.here && changed.there) return { clash: changed.alike }

  const order = joinOrders(pathsOf(before), pathsOf(own), pathsOf(theirs), path => joined.has(path))
  const chapters = order?.map(path => joined.get(path)!) ?? []
  // What was the last chapter may have another one below it now.
  const text = chapters.slice(0, -1).map(one => one.text + (one.text && !one.end.includes('\n') ? '\n\n' : one.end)).join('')
    + (chapters.at(-1)?.text ?? '') + theirs.at(-1)!.end
  // A heading may have come under another one, or into code that is never closed.
  const isWhole = order !== null && isSameList(chaptersOf(text).map(wordsOf), chapters.map(wordsOf))
  return isWhole ? { text } : { clash: '' }
}

const pathsOf = (chapters: readonly Chapter[]) => chapters.map(({ path }) => path)
const wordsOf = ({ path, text }: Chapter) => `${path}\n${text}`
const nameOf = (path: string) => path.slice(path.lastIndexOf('\n') + 1).replace(/^#+ /, '').trim()
const isSameList = (a: readonly string[], b: readonly string[]) => a.length === b.length && a.every((one, index) => one === b[index])

function chaptersOf(text: string): Chapter[] {
  const chapters: { path: string; lines: string[] }[] = [{ path: '', lines: [] }]
  let headings: string[] = []
  let isCode = false
  // A field on the page gives every text back with plain line ends.
  for (const line of text.split(/\r?\n/)) {
    if (line.startsWith('```')) isCode = !isCode
    const level = isCode ? 0 : /^#{1,6}(?= )/.exec(line)?.[0].length
    if (level) {
      headings = [...headings.filter(heading => heading.indexOf(' ') < level), line.trim()]
      chapters.push({ path: headings.join('\n'), lines: [] })
    }
    chapters.at(-1)!.lines.push(line)
  }
  return chapters.map(({ path, lines }, index) => {
    const whole = lines.join('\n') + (lines.length > 0 && index < chapters.length - 1 ? '\n' : '')
    const words = whole.trimEnd()
    return { path, text: words, end: whole.slice(words.length) }
  })
}

/** Null where both have changed the order, or nobody can tell where a new chapter belongs. */
function joinOrders(
  before: readonly string[],
  own: readonly string[],
  theirs: readonly string[],
  isKept: (path: string) => boolean,
): string[] | null {
  if (isSameList(own, before)) return theirs.filter(isKept)
  if (isSameList(theirs, before)) return own.filter(isKept)
  const [here, there] = [new Set(own), new Set(theirs)]
  if (!isSameList(own.filter(path => there.has(path)), theirs.filter(path => here.has(path)))) return null
  const joined = theirs.filter(isKept)
  let at = 0
  for (const path of own.filter(isKept)) {
    const place = joined.indexOf(path)
    if (place >= 0) at = place + 1
    else {
      // After what they have written in the same place.
      while (at < joined.length && !here.has(joined[at]!)) at += 1
      joined.splice(at, 0, path)
      at += 1
    }
  }
  return joined
}
