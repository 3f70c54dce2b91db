/** What the document engine costs: a large plan, a huge one in a worker thread, and texts that are made to stop it. */
import { once } from 'node:events'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { build, type Rollup } from 'vite'
import { normalizeArtifact } from '../chat-core/artifacts/document/normalize.ts'
import { outsideResources } from '../chat-core/artifacts/document/outside.ts'
import { sectionHash } from '../chat-core/artifacts/document/text.ts'
import type { ArtifactDocument } from '../chat-core/artifacts/document/types.ts'
import { renderMarkdown } from '../chat-core/artifacts/page/markdown.ts'
import { escapeHtml } from '../chat-core/artifacts/page/markup.ts'
import { readArtifactDocument, renderArtifactPage } from '../chat-core/artifacts/page/page.ts'
import type { Measurement } from './measurement.ts'

export default async function measureArtifacts(): Promise<Measurement[]> {
  return [largePlan(), await besideWorker(), hostileTexts()]
}

/** A section of 1,000 characters as people write them: every line is a paragraph of its own. */
const SECTION = [
  'Vi åpner i august, og alt som koster over 50 000 kroner, avklares med Ingrid først. Leverandøren har lovet ovnene i '
  + 'uke 27, men elektrikeren kan ikke begynne før gulvet er lagt. Det betyr at **prøvebakingen** flyttes til uke 30.',
  '',
  '- Be om ny dato for strøm og vann',
  '- Si fra til de ansatte som begynner 1. juli',
  '- Sjekk om prøvebakingen kan skje i Ålesund',
  '',
  'Avtalen ligger i arkivet. Spør Kari hvis noe mangler, eller se [huskelisten](https://example.no/huskeliste).',
  '',
  'Skiltet over døra må godkjennes av kommunen, og det tar inntil seks uker. Søknaden er sendt med tegning og bilde av '
  + 'fasaden slik den er i dag. Får vi nei, henger vi det gamle skiltet fra Ålesund i vinduet så lenge. Det er `120 x 40` '
  + 'centimeter og passer akkurat. De som bor over bakeriet, har fått brev om støy og lukt, og tre av fire har svart at de '
  + 'gleder seg. Den siste vil ha et møte først, og det tar Jonas på torsdag klokka fem. Han tar med kaffe og en bolle til '
  + 'hver, så får vi se om det hjelper.',
].join('\n')

const planOf = (sections: number, text: string): ArtifactDocument =>
  normalizeArtifact({
    title: 'Nytt bakeri i Molde',
    format: 'plan',
    tasks: [{ id: 'apne', title: 'Åpne' }],
    sections: Array.from({ length: sections }, (_, index) => ({ id: `del-${index}`, title: `Del ${index}`, text })),
  })

function largePlan(): Measurement {
  const plan = planOf(200, SECTION)
  const [floor, whole] = alternating(60, () => bareSteps(plan), () => readArtifactDocument(renderArtifactPage(plan)))
  const ratio = whole! / floor!
  return {
    what: 'a plan of 200 sections (200 KB), drawn as a page and read back',
    value: `${whole!.toFixed(1)} ms, ${ratio.toFixed(1)} times its bare steps`,
    aim: 'at most 2 times',
    reached: ratio <= 2,
  }
}

/** Every text hashed when it is written and when it is read, escaped, and kept in the page as JSON. */
function bareSteps(plan: ArtifactDocument): unknown {
  const texts = plan.sections!.map(({ text }) => text)
  texts.forEach(sectionHash)
  const page = `${texts.map(escapeHtml).join('\n')}<script>${JSON.stringify(plan).replaceAll('<', '\\u003c')}</script>`
  const document = JSON.parse(page.slice(page.indexOf('<script>') + 8, page.indexOf('</script>'))) as ArtifactDocument
  return document.sections!.map(({ text }) => sectionHash(text))
}

/** A worker draws and reads 3 MiB over and over, while this thread answers small calls. */
async function besideWorker(): Promise<Measurement> {
  const worker = new Worker(await workerCode(), { eval: true })
  const small = planOf(3, SECTION)
  const huge = planOf(200, SECTION.repeat(16))
  const times: Record<'alone' | 'beside', number[]> = { alone: [], beside: [] }
  const call = async (list: number[]) => {
    const began = performance.now()
    await setImmediate()
    readArtifactDocument(renderArtifactPage(small))
    list.push(performance.now() - began)
  }
  for (let round = 0; round < 12; round += 1) {
    for (let count = 0; count < 100; count += 1) await call(times.alone)
    let isBusy = true
    worker.postMessage(huge)
    const done = once(worker, 'message').then(() => (isBusy = false))
    while (isBusy) await call(times.beside)
    await done
  }
  await worker.terminate()
  const ratio = median(times.beside) / median(times.alone)
  return {
    what: 'a small call while a worker thread draws and reads a plan of 3 MiB',
    value: `${ratio.toFixed(2)} times as long as alone`,
    aim: 'at most 1.2 times',
    reached: ratio <= 1.2,
  }
}

/** The engine by itself, without a page or Node around it, and a loop that works it. */
async function workerCode(): Promise<string> {
  const entry = join(import.meta.dirname, '../chat-core/artifacts/page/page.ts')
  const [bundle] = (await build({
    configFile: false,
    logLevel: 'error',
    build: { write: false, lib: { entry, formats: ['iife'], name: 'engine' } },
  })) as Rollup.RollupOutput[]
  return `${bundle!.output[0].code}
const { parentPort } = require('node:worker_threads')
parentPort.on('message', plan => {
  engine.readArtifactDocument(engine.renderArtifactPage(plan))
  parentPort.postMessage('done')
})`
}

const MEGABYTE = 1_048_576

/** Each has to be read from front to back once, so double the length takes double the time. */
const hostile: [string, (text: string) => unknown][] = [
  ...['<link rel=stylesheet ', '<script ', 'import ', '@import url(', '<script src=', ' rel="', "'https://"].map(
    (piece): [string, (text: string) => unknown] => [piece, outsideResources]),
  ...['*a ', '[a](', '[', '|', '>', '`', '> > >\n', '|a\n|-\n', 'https://', '**a*', ' '].map(
    (piece): [string, (text: string) => unknown] => [piece, renderMarkdown]),
]

function hostileTexts(): Measurement {
  const ratios = hostile.map(([piece, read]) => {
    const text = (length: number) => piece.repeat(length / piece.length)
    const [once, fourfold] = [text(MEGABYTE), text(4 * MEGABYTE)]
    // Over two doublings, since memory alone can cost a short text more than reading it.
    const [short, long] = alternating(5, () => read(once), () => read(fourfold))
    return { piece, ratio: Math.sqrt(long! / short!) }
  })
  const worst = ratios.reduce((a, b) => (a.ratio > b.ratio ? a : b))
  return {
    what: `hostile text of double length, ${hostile.length} patterns`,
    value: `${worst.ratio.toFixed(1)} times the time at most (${JSON.stringify(worst.piece)})`,
    aim: 'at most 2.5 times',
    reached: worst.ratio <= 2.5,
  }
}

/** The best time of each, measured in turns: what else the machine does only adds to it. */
function alternating(rounds: number, ...work: (() => unknown)[]): number[] {
  const times = work.map((): number[] => [])
  for (let round = 0; round < rounds; round += 1) {
    work.forEach((run, index) => {
      const began = performance.now()
      run()
      times[index]!.push(performance.now() - began)
    })
  }
  return times.map(values => Math.min(...values))
}

const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!
