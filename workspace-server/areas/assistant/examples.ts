/*
 * Answers questions in a conversation with scripted streams of assistant events. The first line of
 * the prompt is searched for words from a table, and the generator of the entry found yields
 * tokens, thoughts, tool states, tables, charts and the like one by one. Its body does not run
 * until somebody iterates, so reads from the core, stored operations and thrown faults happen
 * while the answer is being consumed. Priorities and orders are read from the core and an invoice
 * reminder is stored there as an operation, whereas the other answers are built from constants.
 */
import { randomUUID } from 'node:crypto'
import type { AssistantEvent, Question } from '../../core/assistant.ts'
import type { Core } from '../../core/core.ts'
import { ConnectionCut } from '../../core/faults.ts'
import { photo } from '../../sample/files.ts'
import { openOrder, orderLines } from '../orders.ts'
import { offerOperation } from './operations.ts'

/**
 * A generator with fewer parameters fits this type too, so an answer that needs neither the core
 * nor the question leaves them out.
 */
type Answer = (core: Core, question: Question) => Iterable<AssistantEvent>

/** A question that holds the word gets the answer. `ask` is how the list of questions puts it. */
const EXAMPLES: readonly { word: string; ask: string; answer: Answer }[] = [
  { word: 'prioritere', ask: 'Hjelp meg å prioritere dagens arbeid', answer: priorities },
  { word: 'ordre', ask: 'Hjelp meg å følge opp en ordre', answer: order },
  { word: 'salg', ask: 'Hvordan går salget?', answer: sales },
  { word: 'faktura', ask: 'Minn om en ubetalt faktura', answer: invoice },
  { word: 'oversikt', ask: 'Lag en oversikt over produksjonen', answer: overview },
  { word: 'bilde', ask: 'Vis meg et bilde av kaken', answer: picture },
  { word: 'referat', ask: 'Skriv et referat', answer: minutes },
  { word: 'tilgang', ask: 'Be om en tilgang du mangler', answer: access },
  { word: 'kladd', ask: 'Skriv en kladd, og så noe bedre', answer: draft },
  { word: 'feil', ask: 'Vis hvordan en feil ser ut', answer: failure },
  { word: 'brudd', ask: 'Vis hvordan et brudd ser ut', answer: cut },
  { word: 'langt', ask: 'Gi meg et langt svar', answer: long },
]

/** An example for a question asked in a conversation, or null when there is none. */
export function exampleAnswer(core: Core, question: Question): Iterable<AssistantEvent> | null {
  // Outside a conversation there is no example, even when the prompt holds a word from the table.
  if (!question.conversation) return null
  // What stands below is what the question is about.
  const [asked = ''] = question.prompt.toLowerCase().split('\n')
  // Tested ahead of the table, so «Hva kan du om salg?» gets the list of questions and not the
  // sales figures.
  if (asked.includes('hva kan du')) return capabilities()
  // The first entry in table order wins, and its word may stand inside a longer one: «prioritere
  // ordrer» holds both `prioritere` and `ordre`, and gets the priorities. A new word must be in
  // lower case, as the prompt has been lowered, and its `ask` must not hold the word of an earlier
  // entry, or the listed question would lead to the wrong answer.
  return EXAMPLES.find(({ word }) => asked.includes(word))?.answer(core, question) ?? null
}

/**
 * Cuts between white space and the character after it, so each piece keeps its trailing spaces and
 * line breaks, and the pieces joined give the text back unchanged. «Hei! Vi leverer» becomes «Hei!
 * », «Vi » and «leverer».
 */
const words = (text: string): AssistantEvent[] => text.split(/(?<=\s)(?=\S)/).map(part => ({ event: 'token', text: part }))

/**
 * The list is built from the table, so a new entry appears here without further work.
 */
function* capabilities(): Iterable<AssistantEvent> {
  const questions = EXAMPLES.map(({ ask }) => `- ${ask}`).join('\n')
  yield* words(`Her kjører ingen språkmodell: jeg er et lite program som alltid svarer det samme. Spør meg om\n\n${questions}`)
}

/** What is unread in this company. Nothing of secure conversations is ever told. */
function* priorities({ conversations }: Core, { company, me }: Question): Iterable<AssistantEvent> {
  yield { event: 'thought', label: 'ser hva som venter på deg' }
  // Handed out before the rows are read: the query waits until the consumer asks for the next
  // event.
  yield { event: 'tool', tool: 'samtaler', status: 'running' }
  // Unread mentions weigh most, and the number of unread messages settles a tie. A row with 1
  // mention and 2 unread comes before one with no mention and 40 unread.
  const waiting = conversations
    .rows(me, { company, archived: false })
    .filter(row => row.mode !== 'secure' && row.unread_count > 0)
    .sort((a, b) => b.mentioned_unread - a.mentioned_unread || b.unread_count - a.unread_count)
  yield { event: 'tool', tool: 'samtaler', status: 'done' }
  // Ends the generator after the tokens, so no empty table follows.
  if (waiting.length === 0) return yield* words('Ingenting venter på deg her. Bruk dagen på det du vil.')
  // Cuts at the first line break, since a preview of several lines would break out of its list
  // item. Null gives an empty string.
  const lastLine = (text: string | null) => text?.split('\n')[0] ?? ''
  // The text names at most three and the table at most 20, while `total` counts them all: with 25
  // waiting, the reader sees 3, 20 and 25.
  const first = waiting.slice(0, 3).map(row => `- **${row.display_title}**: ${lastLine(row.last_message_preview)}`)
  yield* words(`Begynn med dette:\n\n${first.join('\n')}`)
  yield {
    event: 'ui',
    node: {
      type: 'table',
      title: 'Venter på deg',
      columns: [
        { key: 'title', label: 'Samtale' },
        { key: 'unread', label: 'Uleste', format: 'number' },
        { key: 'mentioned', label: 'Nevner deg', format: 'number' },
      ],
      rows: waiting.slice(0, 20).map(row => ({
        title: row.display_title,
        unread: row.unread_count,
        mentioned: row.mentioned_unread,
      })),
      total: waiting.length,
      source: { tool: 'samtaler', table: 'Meldinger', filters: 'uleste' },
    },
  }
}

/**
 * Turns YYYY-MM-DD into DD.MM.YYYY. The day must come without a time, which would end up in the
 * first part.
 */
const written = (day: string) => day.split('-').reverse().join('.')

function* order({ db, people }: Core, { company }: Question): Iterable<AssistantEvent> {
  yield { event: 'tool', tool: 'ordrer', status: 'running' }
  const found = openOrder(db, company)
  // An order without a delivery day ends here just as a missing one does, so the day can be used
  // freely below.
  if (!found?.delivery_day) return yield* words('Her er det ingen ordrer å følge opp.')
  // For this company an order is a tour. The flag picks the wording, the columns, the name of the
  // source and the label in the proposal, so the four must be changed together.
  const isTour = company === 'fjordfrakt'
  const lines = orderLines(db, found.doc)
  const shown = lines.slice(0, 4)
  yield* words(
    isTour
      ? `**${found.title}** kjøres ${written(found.delivery_day)}. En dag senere blir bilen full, og vi sparer en tur.`
      : `Ordre **${found.doc}**, «${found.title}», leveres ${written(found.delivery_day)}. Hotellet har bedt om en dag senere.`,
  )
  // Each row carries its `sum` even for a tour, where no column shows it. A line without a price
  // counts as 0 there, and 12 pieces at 35 give 420. `total` counts all lines, though at most four
  // are shown.
  yield {
    event: 'ui',
    node: {
      type: 'table',
      title: found.title,
      columns: isTour
        ? [{ key: 'item', label: 'Stopp' }, { key: 'amount', label: 'Kolli', format: 'number' }]
        : [
            { key: 'item', label: 'Vare' },
            { key: 'amount', label: 'Antall', format: 'number' },
            { key: 'price', label: 'Pris', format: 'money' },
            { key: 'sum', label: 'Sum', format: 'money' },
          ],
      rows: shown.map(line => ({ ...line, sum: line.amount * (line.price ?? 0) })),
      total: lines.length,
      source: { tool: 'ordrer', table: isTour ? 'Turer' : 'Ordrer', filters: people.company(company)?.name },
    },
  }
  // A date without a time is parsed as midnight UTC, and `toISOString` writes UTC as well. Adding
  // 86,400,000 ms therefore gives the next calendar day, also across the end of a month or a
  // change of the clocks. A text that is no date would throw here.
  const next = new Date(Date.parse(found.delivery_day) + 86_400_000).toISOString().slice(0, 10)
  // `values` holds the day in the form the order itself uses, and `diff` holds it as people read
  // it. Nothing is written to the order at this point.
  yield {
    event: 'proposal',
    proposal: { table: 'Ordrer', doc: found.doc, values: { delivery_day: next } },
    diff: [{ field: isTour ? 'Kjøredag' : 'Leveringsdag', before: written(found.delivery_day), after: written(next) }],
  }
  yield { event: 'research', url: `/nuvra/undersokelser/${found.doc}`, run_id: found.doc }
}

function* sales(): Iterable<AssistantEvent> {
  yield { event: 'thought', label: 'regner' }
  yield* words('Salget er opp **8 %** mot i fjor. Kafeene står for det meste av veksten.')
  yield {
    event: 'ui',
    node: {
      type: 'kpi',
      title: 'Denne måneden',
      items: [
        { label: 'Omsetning', value: '412 800 kr', hint: '+8 % mot i fjor' },
        { label: 'Ordrer', value: 386 },
        { label: 'Svinn', value: '2,1 %', hint: 'Lavest på tolv måneder' },
      ],
      source: { tool: 'salg', table: 'Salg', filters: 'denne måneden' },
    },
  }
  // The weeks of this year add up to 412,800, the revenue in the tile above, and those of last
  // year to 382,200, which gives the 8 % in the text. Change one figure and the others must
  // follow.
  const weeks = ['Uke 1', 'Uke 2', 'Uke 3', 'Uke 4']
  yield {
    event: 'chart',
    spec: {
      type: 'bar',
      title: 'Omsetning uke for uke',
      unit: 'nok',
      x: weeks,
      series: [
        { key: 'now', label: 'I år', data: [98_200, 104_600, 101_900, 108_100] },
        { key: 'then', label: 'I fjor', data: [92_400, 95_100, 97_800, 96_900] },
      ],
      note: 'Uten merverdiavgift.',
    },
  }
  // Names and shares belong together by position, and the six shares add up to 100.
  yield {
    event: 'chart',
    spec: {
      type: 'donut',
      title: 'Hvem som kjøper',
      unit: 'percent',
      x: ['Kafeer', 'Hoteller', 'Butikken', 'Barnehager', 'Kontorer', 'Festivaler'],
      series: [{ key: 'share', label: 'Andel av salget', data: [38, 27, 19, 8, 5, 3] }],
    },
  }
  const days = Array.from({ length: 20 }, (_, day) => day + 1)
  // Day 7 is null and not left out, so the days after it keep their place under the right label.
  // The others vary between 420 and 509: day 1 gives 420 + 37 = 457, and day 3 gives 420 + 111 %
  // 90 = 441.
  yield {
    event: 'chart',
    spec: {
      type: 'line',
      title: 'Brød per dag',
      x: days.map(day => `${day}.`),
      series: [{ key: 'loaves', label: 'Brød', data: days.map(day => (day === 7 ? null : 420 + ((day * 37) % 90))) }],
      note: 'Den 7. var ovnen til service.',
    },
  }
}

/** Whoever isn't in the group may press, and is refused. */
function* invoice(core: Core, { company, me }: Question): Iterable<AssistantEvent> {
  yield* words('Kafé Måken har tre forfalte fakturaer, til sammen 18 450 kr. Jeg kan minne dem som følger opp.')
  // The operation is stored while this event is being made, so it exists by the time the person
  // can press. `client_token` is drawn for each offer and saved in the body, and `group` must
  // equal the title of the group, which the route looks up.
  yield {
    event: 'operation',
    operation: offerOperation(core, me, {
      operation: 'Skriv i «Fakturaer»',
      reason: 'Fakturaene forfalt for over en uke siden.',
      method: 'POST',
      path: '/api/reminders',
      body: {
        company,
        group: 'Fakturaer',
        text: 'Husk å purre Kafé Måken: tre fakturaer, til sammen 18 450 kr, er forfalt.',
        client_token: randomUUID(),
      },
      note: 'Påminnelsen står i «Fakturaer».',
    }),
  }
}

/** The page names a source of figures. It is there to show that nobody asks it. */
const FORBIDDEN_SOURCE = '/api/reports/never'

function* overview(): Iterable<AssistantEvent> {
  yield* words('Her er et utkast til en side om produksjonen.')
  const title = 'Produksjonen i dag'
  // Each card in the stack points by `path` to a field in the `data` around it: `waste` is the
  // fraction 0.021, not a percentage. The three items of the list add up to the same 1240 as
  // `loaves`. The last block holds a source in place of data.
  yield {
    event: 'screen',
    screen: {
      title,
      slug: 'produksjonen-i-dag',
      url: '/s/produksjonen-i-dag',
      body: [
        {
          type: 'stack',
          props: { data: { loaves: 1240, waste: 0.021, sales: 18_400 } },
          children: [
            {
              type: 'stat-row',
              props: {
                cards: [
                  { label: 'Brød', path: 'loaves', format: 'int' },
                  { label: 'Svinn', path: 'waste', format: 'pct' },
                  { label: 'Omsetning', path: 'sales', format: 'nok', decimals: 0 },
                ],
              },
            },
          ],
        },
        {
          type: 'list',
          props: {
            title: 'Ute av ovnen',
            items: [{ label: 'Rundstykker', value: 620 }, { label: 'Grovbrød', value: 410 }, { label: 'Loff', value: 210 }],
          },
        },
        {
          type: 'template:detail@v1',
          props: { title: 'Ovn 3', subtitle: 'Service den 7.' },
          children: [{ type: 'markdown', props: { slot: 'main', text: 'Trenger **nye brett** før helgen.' } }],
        },
        {
          type: 'page',
          dataSource: { kind: 'summary', endpoint: FORBIDDEN_SOURCE, body: {} },
          children: [{ type: 'stat-row', props: { cards: [{ label: 'I morgen', path: 'tomorrow' }] } }],
        },
      ],
    },
  }
}

function* picture(): Iterable<AssistantEvent> {
  yield* words('Slik kan den se ut med ny glasur.')
  // The picture travels inside the event as Base64, so no address has to be fetched.
  yield { event: 'image', mime: 'image/png', data: Buffer.from(photo('kake.png', 0.8).bytes).toString('base64') }
}

function* minutes(): Iterable<AssistantEvent> {
  yield* words('Referatet er klart. Jeg har tatt med hvem som gjør hva.')
  yield { event: 'artifact', artifact: { artifact_id: 'referat-mandag', title: 'Referat fra mandagsmøtet' } }
}

/**
 * The core is taken just to reach the question, which is the second argument.
 */
function* access(_: Core, { company }: Question): Iterable<AssistantEvent> {
  yield* words('Jeg når ikke regnskapet ennå. Du kan gi meg tilgang, og ta den tilbake når du vil.')
  yield { event: 'ui', node: { type: 'credential_request', requestId: 'regnskap-les', company } }
}

function* draft(): Iterable<AssistantEvent> {
  yield* words('Hei! Vi har dessverre ikke mulighet til å levere før kanskje på torsdag en gang, beklager.')
  yield { event: 'thought', label: 'skriver det bedre' }
  // Stands between the two texts so that the second replaces the first. Without it the reader
  // would get both in a row.
  yield { event: 'token_reset' }
  yield* words('Hei! Vi leverer på **torsdag kl. 06**. Si fra hvis det ikke passer.')
}

function* failure(): Iterable<AssistantEvent> {
  yield* words('Jeg begynte å regne på det, men')
  // The fault is an event like the others, and the generator ends normally after it. In `cut` the
  // generator itself throws.
  yield { event: 'error', text: 'Nuvra mistet forbindelsen til regnskapet.' }
}

function* cut(): Iterable<AssistantEvent> {
  yield* words('Dette svaret når aldri fram til')
  // By now the tokens have been handed out, so the consumer holds half an answer when its loop
  // fails. Gathering the events in an array first would lose that half.
  throw new ConnectionCut()
}

/** 20,000 characters in 2,000 pieces. */
function* long(): Iterable<AssistantEvent> {
  // «brød 0001» is 9 characters and the separator makes it 10, which gives 20,000 in all. The
  // padding keeps the pieces equally long, and a break after every 25th gives 80 lines.
  for (let piece = 1; piece <= 2000; piece += 1) {
    const text = `brød ${String(piece).padStart(4, '0')}`
    yield { event: 'token', text: text + (piece % 25 === 0 ? '\n' : ' ') }
  }
}
