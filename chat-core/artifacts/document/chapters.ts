/** Two people write in one markdown text: what each has changed in chapters of their own is joined. */

/** `clash` names the chapter that both have changed; '' where no single one can be named. */
export type Joined = { text: string } | { clash: string }

type Chapter = {
  /** Its heading below those above it, with a number before them if that isn't the first one; '' for what stands before all headings. */
  path: string
  text: string
  /** The blank lines after it, which say nothing. */
  end: string
}

/** Refuses whatever isn't sure to keep each word of both once and in its place. */
export function joinChapters(begun: string, written: string, newest: string): Joined {
  const [before, own, theirs] = [begun, written, newest].map(chaptersOf) as [Chapter[], Chapter[], Chapter[]]
  const [old, mine, others] = [before, own, theirs].map(chapters => new Map(chapters.map(one => [one.path, one])))

  const joined = new Map<string, Chapter>()
  /** The first chapter that both have changed alike, and the first that only others have. */
  const changed: { alike?: string; there?: string } = {}
  /** How many more there are of each line by what both have done, and by what one of them has. */
  const [byBoth, byOne] = [new Map<string, number>(), new Map<string, number>()]
  for (const path of new Set([...old!.keys(), ...others!.keys(), ...mine!.keys()])) {
    const [was, here, there] = [old!, mine!, others!].map(chapters => chapters.get(path))
    const isSame = here?.text === there?.text
    const isMine = !isSame && here?.text !== was?.text
    if (isMine && there?.text !== was?.text) return { clash: nameOf(path) }
    if (there?.text !== was?.text) changed[isSame ? 'alike' : 'there'] ??= path
    const kept = isMine ? here : there
    if (kept) joined.set(path, kept)
    if (kept?.text === was?.text) continue
    const more = isSame ? byBoth : byOne
    for (const [chapter, one] of [[kept, 1], [was, -1]] as const) {
      for (const line of chapter ? linesOf(chapter) : []) more.set(line, (more.get(line) ?? 0) + one)
    }
  }
  // What one of them has moved would stand twice if the other has moved it elsewhere, or come back if they have removed it.
  if ([...byBoth].some(([line, more]) => more < 0 && (byOne.get(line) ?? 0) > 0)) return { clash: nameOf(changed.alike!) }

  const order = joinOrders(pathsOf(before), pathsOf(own), pathsOf(theirs))
  const chapters = order?.flatMap(path => joined.get(path) ?? []) ?? []
  // They have gone on from what this person had written by then.
  if (isSameList(chapters.map(wordsOf), theirs.map(wordsOf))) return { text: newest }
  // What was the last chapter may have another one below it now.
  const text = chapters.slice(0, -1).map(one => one.text + (one.text && !one.end.includes('\n') ? '\n\n' : one.end)).join('')
    + (chapters.at(-1)?.text ?? '') + theirs.at(-1)!.end
  // A heading may have come under another one, or into code that is never closed.
  const isWhole = order !== null && isSameList(chaptersOf(text).map(wordsOf), chapters.map(wordsOf))
  if (isWhole && [own, theirs].every(side => standsInPlace(old!, side, chapters))) return { text }
  const moved = theirs.find(({ path }, index) => path !== before[index]?.path)
  return { clash: nameOf(changed.there ?? moved?.path ?? '') }
}

/** Whether the chapters that somebody has added still stand between the same lines: the other may have split or joined those beside them. */
function standsInPlace(old: ReadonlyMap<string, Chapter>, side: readonly Chapter[], joined: readonly Chapter[]): boolean {
  const places = new Map(joined.map(({ path }, index) => [path, index]))
  const [first, last] = [new Map<string, number>(), new Map<string, number>()]
  joined.forEach((chapter, index) => linesOf(chapter).forEach(line => {
    if (!first.has(line)) first.set(line, index)
    last.set(line, index)
  }))
  const isNew = ({ path }: Chapter) => !old.has(path)
  let above = 0
  let below = joined.length
  return side.every(chapter => {
    const isBelow = !isNew(chapter) || above <= places.get(chapter.path)!
    for (const line of linesOf(chapter)) above = first.get(line) ?? above
    return isBelow
  }) && side.toReversed().every(chapter => {
    const isAbove = !isNew(chapter) || below >= places.get(chapter.path)!
    for (const line of linesOf(chapter).reverse()) below = last.get(line) ?? below
    return isAbove
  })
}

/** Those with words: a table's rule or the end of code may stand anywhere. */
const linesOf = ({ text }: Chapter) => text.split('\n').filter(line => /[\p{L}\p{N}]/u.test(line))
const pathsOf = (chapters: readonly Chapter[]) => chapters.map(({ path }) => path)
const wordsOf = ({ path, text }: Chapter) => `${path}\n${text}`
const headingOf = (path: string) => path.slice(path.lastIndexOf('\n') + 1)
const levelOf = (heading: string) => heading.search(/[^#]|$/)
const nameOf = (path: string) => headingOf(path).replace(/^#+/, '').trim()
const isSameList = (a: readonly string[], b: readonly string[]) => a.length === b.length && a.every((one, index) => one === b[index])

function chaptersOf(text: string): Chapter[] {
  const chapters: { path: string; lines: string[] }[] = [{ path: '', lines: [] }]
  const times = new Map<string, number>()
  let headings: string[] = []
  let isCode = false
  // A field on the page gives every text back with plain line ends.
  for (const line of text.split(/\r?\n/)) {
    if (line.startsWith('```')) isCode = !isCode
    if (!isCode && /^#{1,6} /.test(line)) {
      headings = [...headings.filter(heading => levelOf(heading) < levelOf(line)), line.trim()]
      const path = headings.join('\n')
      const time = (times.get(path) ?? 0) + 1
      times.set(path, time)
      chapters.push({ path: time > 1 ? `${time}\n${path}` : path, lines: [] })
    }
    chapters.at(-1)!.lines.push(line)
  }
  return chapters.map(({ path, lines }, index) => {
    const whole = lines.join('\n') + (lines.length > 0 && index < chapters.length - 1 ? '\n' : '')
    const words = whole.trimEnd()
    return { path, text: words, end: whole.slice(words.length) }
  })
}

/** Also of chapters that one of them has removed. Null where both have changed the order, or nobody can tell what belongs where. */
function joinOrders(before: readonly string[], own: readonly string[], theirs: readonly string[]): readonly string[] | null {
  if (isSameList(own, before)) return theirs
  if (isSameList(theirs, before)) return own
  const all = new Set([...theirs, ...own])
  // Of two that are called the same, either may be the one that is new or gone.
  const lists = [before, own, theirs].map(paths => new Set(paths))
  if ([...before, ...all].some(path => /^\d/.test(path) && !lists.every(paths => paths.has(path)))) return null
  const places = new Map([...placesOf(own, before), ...placesOf(theirs, before)])
  const isMoved = [own, theirs].some(paths => paths.some((path, index) => index > 0 && places.get(path)! < places.get(paths[index - 1]!)!))
  return isMoved ? null : [...all].sort((a, b) => places.get(a)! - places.get(b)!)
}

/** Where chapters stand among those of `before`: a new one has the place of one that is gone there, or else comes after the last. */
function placesOf(paths: readonly string[], before: readonly string[]): [path: string, place: number][] {
  const old = new Map(before.map((path, index) => [path, index]))
  const kept = new Set(paths)
  let last = -1
  let level = 7
  return paths.map(path => {
    const isInPlaceOfOther = last + 1 < before.length && !kept.has(before[last + 1]!)
    const place = old.get(path) ?? (isInPlaceOfOther ? last + 1 : null)
    if (place !== null) {
      last = place
      level = 7
      return [path, place]
    }
    // What is new below the last one comes before what is new beside it.
    level = Math.min(level, levelOf(headingOf(path)))
    return [path, last + 1 - level / 10]
  })
}
