/** What is said in a meeting, written down while people speak. */

export type CaptionSegment = {
  id: string
  speakerIdentity: string
  speakerName: string
  text: string
  /** Nothing more will change in it. */
  final: boolean
  at: number
}
export type Captions = readonly CaptionSegment[]

const KEPT_SEGMENTS = 400

/** The captions with a new segment, or with new words in a known one; the same list when nothing changes. */
export function upsertCaptionSegment(captions: Captions, segment: CaptionSegment): Captions {
  const text = segment.text.trim()
  if (!text) return captions
  const known = captions.find(one => one.id === segment.id)
  if (!known) return [...captions, { ...segment, text }].slice(-KEPT_SEGMENTS)
  const { final, at } = segment
  if (known.text === text && known.final === final) return captions
  return captions.map(one => (one === known ? { ...one, text, final, at } : one))
}

/** One line for whatever somebody says until somebody else speaks. */
export function transcriptText(captions: Captions): string {
  const lines: string[] = []
  captions.forEach(({ speakerIdentity, speakerName, text }, index) => {
    if (captions[index - 1]?.speakerIdentity === speakerIdentity) lines.push(`${lines.pop()} ${text}`)
    else lines.push(`${speakerName}: ${text}`)
  })
  return lines.join('\n')
}
