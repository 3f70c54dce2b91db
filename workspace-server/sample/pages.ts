/** Artifact pages, drawn by `scripts/examplePages.mjs`, and one from another program. */
import type { Clock } from '../core/clock.ts'
import type { SampleFile } from './files.ts'

/** When they were drawn. */
const DRAWN_AT = Date.parse('2026-06-01T08:00:00.000Z')
const TIMES = /\d{4}-\d\d-\d\d(?:T\d\d:\d\d:\d\d\.\d{3}Z| \d\d:\d\d)/g

const pages = import.meta.glob<string>('./pages/*.html', { query: '?raw', import: 'default', eager: true })

export type SamplePage = SampleFile & { title: string }

/** The page as if it had been drawn now, so that steps which somebody holds are held. */
export function samplePage(name: string, clock: Clock): SamplePage {
  const passed = clock.now() - DRAWN_AT
  const page = pages[`./pages/${name}.html`]!.replace(TIMES, time => {
    const moved = clock.iso(Date.parse(time.length > 16 ? time : `${time.replace(' ', 'T')}Z`) + passed)
    return time.length > 16 ? moved : moved.slice(0, 16).replace('T', ' ')
  })
  const title = /<title>([^<]+)/.exec(page)![1]!
  return { title, name: `${title}.html`, contentType: 'text/html', bytes: Buffer.from(page) }
}
