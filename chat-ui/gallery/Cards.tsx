/*
 * Lays out the pieces of cards in their variants, filled with fixed sample data. Two whole cards
 * are built by `CardView` from lists of blocks; the others are pieces placed directly. All of them
 * share the stores from `demoStores`, where the chat store gets a made-up `fetch`, so a pressed
 * button can run through waiting to success without a server. The host is made up too: opening a
 * link or copying text finishes at once and does nothing.
 */
import { useState, type ReactNode } from 'react'
import type { CardBlock, ChartPoint } from '../../chat-core/cards/card.ts'
import { createBegun } from '../../chat-core/cards/begun.ts'
import { createPostActions } from '../../chat-core/cards/postActions.ts'
import { createChatStore } from '../../chat-core/chat/chatStore.ts'
import { createNoticeStore } from '../../chat-core/notices/notices.ts'
import { CardChart } from '../cards/CardChart.tsx'
import { CardView } from '../cards/CardView.tsx'
import { CodeBlock } from '../cards/CodeBlock.tsx'
import { CardButton, ChoiceChip } from '../cards/controls.tsx'
import {
  CardBadge, CardBullets, CardEyebrow, CardFacts, CardFactTiles, CardNote, CardTable,
} from '../cards/pieces.tsx'
import { PostActionButton } from '../cards/PostActionButton.tsx'
import { HostProvider } from '../host.tsx'
import { Row } from '../kit/index.ts'
import { StoresProvider, type Stores } from '../stores.tsx'
import styles from './gallery.module.css'

/** The pieces of cards. Their buttons call a server that takes its time and says yes. */
export function Cards() {
  // The function is passed, not called, so React runs it for the first render only. Calling it
  // here would build new stores on every render, and a press would be lost among them.
  const [stores] = useState(demoStores)
  // Compared with the titles of the chips, so it has to equal one of them for a chip to be
  // selected from the start.
  const [chosen, setChosen] = useState('Feil pris')
  // Each whole card gets the callback its own actions need: `report` has a prompt and `decision`
  // has a task.
  return (
    <HostProvider host={{ openLink: async () => {}, copyText: async () => {} }}>
      <StoresProvider stores={stores}>
        <div className={styles.columns} style={{ alignItems: 'start' }}>
          <CardView card={{ blocks: report }} onPrompt={() => {}} />
          <CardView card={{ blocks: decision }} onTask={() => {}} />
          <Piece>
            <Row gap="sm" justify="space-between">
              <CardEyebrow text="Butikken" />
              <CardBadge text="Åpen" tone="ok" />
              <CardBadge text="Forfalt" tone="bad" />
              <CardBadge text="Venter" tone="warn" />
              <CardBadge text="Ny" />
            </Row>
            <CardFactTiles items={facts.slice(0, 3)} />
            <CardFacts items={facts} />
            <CardNote text="Tallene er fra i går kveld." />
            <CardNote text="Ovn 3 er ute av drift til onsdag." tone="warn" />
            <CardBullets collapse={2} items={['Deigen settes kl. 21', 'Ovn 1 og 2 er varme kl. 03', 'Bilen går kl. 05:45']} />
          </Piece>
          <Piece>
            <CardChart form="bars" points={week} reference={{ value: 600, label: 'Mål' }} caption="Brød per dag" />
            <CardChart form="line" points={week} reference={{ value: 600 }} caption="Det samme som linje" />
            <CardChart form="split" points={shares} caption="Fordelt på sorter" />
          </Piece>
          <Piece>
            <CardTable
              caption="De største kundene denne uka"
              columns={[{ label: 'Kunde' }, { label: 'Brød', align: 'end' }, { label: 'Endring', align: 'end' }]}
              rows={[
                [{ text: 'Hotell Utsikten med et langt navn som ikke får plass' }, { text: '1 240' }, { text: '+8 %', tone: 'ok' }],
                [{ text: 'Kafé Måken' }, { text: '310' }, { text: '−12 %', tone: 'bad' }],
              ]}
            />
            <CodeBlock code={'temperatur = 230\ntid = 35 # minutter'} language="python" caption="Ovn 1" />
          </Piece>
          <Piece>
            <Row gap="sm" wrap>
              <CardButton title="Godkjenn" kind="primary" />
              <CardButton title="Se ordren" />
              <CardButton title="Avvis" kind="destructive" />
              <CardButton title="Vent litt" disabled />
            </Row>
            <Row gap="sm" wrap>
              {['Feil pris', 'Feil adresse'].map(title => (
                <ChoiceChip key={title} title={title} selected={title === chosen} onPress={() => setChosen(title)} />
              ))}
              <ChoiceChip title="Låst" selected={false} disabled />
            </Row>
            <PostActionButton action={{ kind: 'post', title: 'Steng bestillingen', path: '/', success: 'Bestillingen er stengt' }} />
          </Piece>
        </div>
      </StoresProvider>
    </HostProvider>
  )
}

/**
 * Stacks loose pieces in one cell of the columns, next to the whole cards.
 */
const Piece = ({ children }: { children: ReactNode }) => <div className={styles.piece}>{children}</div>

/**
 * Builds only the four stores returned below. The cast hides this from the type checker, so a
 * component that needs another one finds undefined when it runs.
 */
function demoStores(): Stores {
  // Ignores address and body, so every post action succeeds whatever its path is.
  const answer = async () => {
    // A second and a half, long enough to see a button while it is waiting.
    await new Promise(resolve => setTimeout(resolve, 1500))
    // Made anew for each call, because the body of a response can be read only once.
    return Response.json({ ok: true })
  }
  // Comes first, as both the chat store and the post actions are given it. Sharing one store
  // brings the notices of both to the same place.
  const notices = createNoticeStore()
  const chat = createChatStore({ notices, fetch: answer })
  return { begun: createBegun(chat), chat, notices, postActions: createPostActions(chat, { notices }) } as Stores
}

/**
 * The tiles and the `report` card take the first three, and the plain list takes all four. `as
 * const` keeps each tone a literal, which a plain string type would lose.
 */
const facts = [
  { label: 'Solgt', value: '4 310', hint: 'Fem dager' },
  { label: 'Svinn', value: '3 %', tone: 'ok' },
  { label: 'Utestående', value: '48 143 kr', hint: '6 poster', tone: 'bad' },
  { label: 'Bestilt', value: '520', hint: 'Til i morgen' },
] as const

/**
 * One series for both the bars and the line. Against the reference of 600, the first two days fall
 * below and the other three above. Thursday has its own label and emphasis, and Friday is
 * projected, so both charts show these variants too.
 */
const week: ChartPoint[] = [
  { label: 'ma.', value: 520 },
  { label: 'ti.', value: 480 },
  { label: 'on.', value: 610 },
  { label: 'to.', value: 840, valueLabel: '840 brød', emphasis: true },
  { label: 'fr.', value: 790, projected: true },
]
/**
 * The values add up to 100 (48 + 27 + 17 + 8), so each share agrees with the percentage written in
 * its label.
 */
const shares: ChartPoint[] = [
  { label: 'Grovt', value: 48, valueLabel: '48 %' },
  { label: 'Loff', value: 27, valueLabel: '27 %' },
  { label: 'Rug', value: 17, valueLabel: '17 %' },
  { label: 'Annet', value: 8, valueLabel: '8 %' },
]

/**
 * Has to stand below `facts` and `week`: it reads them while the module loads, when a later
 * `const` can't be used yet. `Cards` may stand above them because it reads them only when it
 * renders.
 */
const report: CardBlock[] = [
  { type: 'heading', eyebrow: 'Butikken', badge: 'I rute', badgeTone: 'ok', title: 'Solgt denne uka', subtitle: 'Mandag til fredag', meta: 'Oppdatert 16:40', tone: 'brand' },
  { type: 'facts', layout: 'row', items: facts.slice(0, 3) },
  { type: 'chart', form: 'bars', points: week, caption: 'Brød per dag' },
  { type: 'divider' },
  { type: 'text', text: 'Torsdag var den beste dagen siden påske.' },
  {
    type: 'actions',
    items: [
      { kind: 'prompt', title: 'Spør Nuvra', text: 'Hvorfor solgte vi så mye på torsdag?', style: 'primary' },
      { kind: 'link', title: 'Se alle tall', url: 'https://stage.zelto.localhost/' },
    ],
  },
]

/**
 * Shows a post without a `confirm`, a task, and a post with one that lists reasons. With the
 * prompt and the link in `report`, that makes four kinds of action. Both posts have the same path
 * and differ in style, confirmation and success text.
 */
const decision: CardBlock[] = [
  { type: 'heading', eyebrow: 'Forslag', badge: 'Venter', title: '20 skoleboller til Kafé Måken', tone: 'warn' },
  { type: 'text', text: 'Lørdag 17. mai, sammen med brødet. Prisen er den vanlige.' },
  {
    type: 'actions',
    items: [
      {
        kind: 'post',
        title: 'Godta',
        path: '/api/team-chat/operator/proposals/1/decide',
        success: 'Bestillingen er sendt',
      },
      { kind: 'task', title: 'Lag oppgave', taskTitle: 'Bak skoleboller' },
      {
        kind: 'post',
        title: 'Avvis forslaget',
        style: 'danger',
        path: '/api/team-chat/operator/proposals/1/decide',
        confirm: {
          title: 'Kunden får beskjed med en gang.',
          confirmTitle: 'Avvis',
          reasonField: 'reason',
          reasons: ['Ikke plass i ovnen', 'For kort varsel'],
        },
        success: 'Forslaget er avvist',
      },
    ],
  },
]
