/*
 * Describes example conversations as plain data: who takes part, what they wrote, and what each
 * reader has left unread or half written. People appear by first name only, and those names have
 * to match the beginnings of the full names in `people.ts`. Lines have no ids, so answers and
 * unread counts depend on their positions, and inserting or removing a line means checking the
 * numbers around it. The main list and the smaller extra one share the same type. Nothing is
 * computed here except the map links, which are put together when the module loads.
 */
import { MAP_SEARCH_PAGE } from '../../common/settings.ts'

/** Conversations written by hand: enough to show every kind, and to know what stands where in a test. */

type Line = {
  /**
   * Need not be among the members: 'Jonas' writes to the haulier's group as a guest, and 'Nuvra'
   * answers in 'Fjellstua' without being listed there.
   */
  from: string
  /**
   * May hold line breaks. A shared place is written as a label, a line break and then the map link
   * with latitude and longitude.
   */
  text: string
  /** Number of the line that this one answers, from 1. */
  replyTo?: number
  /**
   * From an emoji to the first names of those who chose it, so '❤️' with three names and '👍' with
   * one make four reactions on the same line.
   */
  reactions?: Record<string, string[]>
  /**
   * Marks of this type are either `true` or absent; the type doesn't accept `false`.
   */
  edited?: true
  deleted?: true
  /**
   * Names the sort of file, not its contents; each of the three sorts is used once in the scripts
   * below.
   */
  files?: ('photo' | 'rota' | 'invoice')[]
  /**
   * Set separately from the text, since a map link alone doesn't imply it: Lina's 'På vei' has the
   * mark, while Gunnar's link to the kitchen door is a plain message.
   */
  sharesLocation?: true
}

/** How a group looks, and what its owners put within reach. */
export type SampleAppearance = {
  emoji?: string
  composer_placeholder?: string
  /**
   * The prompts below end in a space or a line break, so that the writer can go on right after
   * them: 'Jeg baker på fredag: '.
   */
  quick_actions?: { kind: 'prompt' | 'screen' | 'link'; label: string; value: string }[]
}

export type Script = {
  /**
   * A slug from `COMPANIES`, or the word 'direct' for conversations between two people, which
   * belong to neither company. As it is a plain string, the compiler won't catch a misspelt slug.
   */
  company: string
  kind: 'direct' | 'group' | 'channel' | 'portal'
  /**
   * Left out for direct conversations and given for all the other kinds below.
   */
  title?: string
  topic?: string
  appearance?: SampleAppearance
  /** First names; the first one owns the conversation. */
  members: string[]
  /**
   * People from outside the company. Jonas works only at the bakery and is therefore a guest in
   * the haulier's group, while Marte belongs to both companies and is an ordinary member there.
   */
  guests?: string[]
  secure?: true
  /**
   * Where this is set, the lines should come from an owner. In 'Kunngjøringer' both are by Ingrid,
   * who stands first among the members.
   */
  postingPolicy?: 'owners'
  pinned?: number
  /** Who has not read the last so many lines. */
  unread?: Record<string, number>
  /**
   * Unsent text by first name. It isn't one of the lines, so it changes neither their numbers nor
   * the unread counts.
   */
  drafts?: Record<string, string>
  /** Who has let the assistant read along, and in which language they read and write. Tests begin without. */
  help?: Record<string, { reads?: true; language?: string; writes?: string }>
  /** How long ago the last line was written. */
  hoursAgo?: number
  lines?: Line[]
}

/**
 * Members alone don't identify a conversation: Ingrid and Jonas have an ordinary direct one at the
 * top and a secure one near the end, which differ in `secure`.
 */
export const SCRIPTS: readonly Script[] = [
  {
    company: 'direct',
    kind: 'direct',
    members: ['Ingrid', 'Jonas'],
    unread: { Ingrid: 2 },
    help: { Ingrid: { reads: true } },
    lines: [
      { from: 'Ingrid', text: 'God morgen! Fikk vi ut alt til hotellet i dag?' },
      {
        from: 'Jonas',
        text: 'Ja, siste brett gikk kl. 06:20. Nattskiftet var raske.',
        reactions: { '👏': ['Ingrid'] },
      },
      { from: 'Ingrid', text: 'Så bra. De vil ha 40 ekstra rundstykker på lørdag, går det?' },
      { from: 'Jonas', text: 'Det går. Da setter jeg deigen fredag kveld.', replyTo: 3 },
      { from: 'Ingrid', text: 'Tusen takk 🙌' },
      { from: 'Jonas', text: 'Forresten: den nye eltemaskinen kommer på torsdag.' },
      { from: 'Jonas', text: 'Kan du være her når de leverer den?' },
    ],
  },
  {
    company: 'direct',
    kind: 'direct',
    members: ['Ingrid', 'Marte'],
    drafts: { Ingrid: 'Kan vi ta en prat om hotellavtalen før' },
    lines: [
      { from: 'Marte', text: 'Hotell Utsikten spør om de kan få faktura hver måned i stedet for hver uke.' },
      { from: 'Ingrid', text: 'Ja, men da med 14 dagers frist.' },
      { from: 'Marte', text: 'Supert, jeg sier fra til Hanne.' },
    ],
  },
  {
    company: 'direct',
    kind: 'direct',
    members: ['Tariq', 'Ingrid'],
    lines: [
      { from: 'Tariq', text: 'Lina er syk i dag. Amund tar ruta hennes, men han blir en halvtime forsinket til dere.' },
      { from: 'Ingrid', text: 'Helt greit. Hils Lina og si god bedring!' },
    ],
  },
  {
    company: 'direct',
    kind: 'direct',
    members: ['Silje', 'Jonas'],
    unread: { Jonas: 1 },
    lines: [
      { from: 'Silje', text: 'Hei! Får jeg bytte vakt med Piotr på torsdag?' },
      { from: 'Jonas', text: 'Ja, bare skriv det på lista.' },
      { from: 'Silje', text: 'Gjort! Han har sagt ja.' },
    ],
  },
  {
    company: 'solbakken',
    kind: 'group',
    title: 'Fredagskake',
    topic: 'Hvem baker, og hva blir det?',
    appearance: {
      emoji: '🎂',
      composer_placeholder: 'Kake, kaffe eller begge deler?',
      quick_actions: [
        { kind: 'prompt', label: 'Jeg baker', value: 'Jeg baker på fredag: ' },
        { kind: 'prompt', label: 'Oppskrift', value: 'Oppskriften:\n' },
      ],
    },
    members: ['Ingrid', 'Jonas', 'Marte', 'Anders', 'Silje', 'Åse', 'Emil'],
    unread: { Ingrid: 1, Jonas: 3 },
    lines: [
      { from: 'Anders', text: 'Da er det min tur på fredag. Ønsker?' },
      { from: 'Silje', text: 'Suksessterte!', reactions: { '❤️': ['Åse', 'Marte', 'Ingrid'], '👍': ['Jonas'] } },
      { from: 'Emil', text: 'Kan jeg få hjelpe til? Jeg har aldri laget en.' },
      { from: 'Anders', text: 'Klart det. Møt meg på konditoriet kl. 13.', replyTo: 3 },
      { from: 'Marte', text: 'Husk en uten melk til Hanne.' },
      { from: 'Anders', text: 'Her er den fra sist, bare så dere vet hva som venter 😋', files: ['photo'] },
      { from: 'Åse', text: 'Jeg tar med kaffe fra butikken.' },
    ],
  },
  {
    company: 'solbakken',
    kind: 'channel',
    title: 'Produksjon',
    topic: 'Ovner, deiger og brett',
    members: ['Jonas', 'Ingrid', 'Silje', 'Anders', 'Piotr', 'Emil', 'Ragnhild'],
    pinned: 2,
    lines: [
      { from: 'Piotr', text: 'Ovn 3 holder ikke varmen. Den faller til 190 grader etter et kvarter.' },
      { from: 'Jonas', text: 'Bruk ovn 1 og 2 til service har vært her. De kommer onsdag kl. 10.' },
      { from: 'Ragnhild', text: 'Melet fra ny leverandør kom i dag: 24 sekker hvete og 6 sekker rug.' },
      { from: 'Silje', text: 'Det nye melet trenger mer vann, omtrent en halv desiliter per kilo.', edited: true },
      { from: 'Emil', text: 'Hvor står sikteduken?', deleted: true },
      { from: 'Emil', text: 'Fant den!' },
      { from: 'Jonas', text: 'Vaktlista for neste uke ligger her. @silje.moen, du har fri mandag.', files: ['rota'] },
    ],
  },
  {
    company: 'solbakken',
    kind: 'channel',
    title: 'Kunngjøringer',
    topic: 'Det alle må vite',
    members: ['Ingrid', 'Jonas', 'Marte', 'Silje', 'Anders', 'Hanne', 'Piotr', 'Åse', 'Emil', 'Ragnhild', 'Daniel'],
    postingPolicy: 'owners',
    lines: [
      { from: 'Ingrid', text: 'Vi holder stengt 17. mai, men baker som vanlig natt til 18.' },
      {
        from: 'Ingrid',
        text: 'Velkommen til Daniel, som begynner i butikken på mandag!',
        reactions: { '🎉': ['Åse', 'Emil'] },
      },
    ],
  },
  {
    company: 'solbakken',
    kind: 'group',
    title: 'Fakturaer',
    members: ['Hanne', 'Ingrid', 'Marte', 'Ragnhild'],
    unread: { Marte: 1 },
    lines: [
      { from: 'Hanne', text: 'Kafé Måken har tre fakturaer som er forfalt, til sammen 18 450 kr.' },
      { from: 'Marte', text: 'Jeg ringer dem. De har byttet regnskapsfører.' },
      { from: 'Hanne', text: 'Fint. Her er den eldste av dem.', files: ['invoice'] },
    ],
  },
  {
    company: 'fjordfrakt',
    kind: 'group',
    title: 'Levering til bakeriet',
    members: ['Tariq', 'Lina', 'Amund', 'Marte'],
    guests: ['Jonas'],
    lines: [
      { from: 'Tariq', text: 'Fra mandag henter vi kl. 05:45 i stedet for kl. 06.' },
      { from: 'Jonas', text: 'Da setter vi fram kassene kvelden før.' },
      { from: 'Lina', text: 'Perfekt, så slipper jeg å vente på rampa.' },
    ],
  },
  {
    company: 'fjordfrakt',
    kind: 'channel',
    title: 'Ruter i dag',
    topic: 'Kø, ferger og føre',
    members: ['Tariq', 'Ingrid', 'Marte', 'Kjell', 'Lina', 'Amund', 'Sofie', 'Bjørn'],
    unread: { Ingrid: 7 },
    lines: [
      { from: 'Kjell', text: 'Det er kolonnekjøring over fjellet fra kl. 9.' },
      { from: 'Sofie', text: 'Da ringer jeg kundene på andre siden og sier at det blir ettermiddag.' },
      { from: 'Bjørn', text: 'Kjettinger ligger i bil 7 og bil 12.' },
      { from: 'Tariq', text: 'Fergen kl. 10.15 er innstilt. Neste går 11.45.' },
      { from: 'Amund', text: 'Da rekker jeg ikke bakeriet før kl. 13. Ingrid, kan noen ta imot da?' },
      { from: 'Kjell', text: 'Veien er åpen igjen, men kjør rolig.' },
      { from: 'Lina', text: `📍 På vei\n${MAP_SEARCH_PAGE}?api=1&query=62.4722,6.1549`, sharesLocation: true },
    ],
  },
  {
    company: 'solbakken',
    kind: 'portal',
    title: 'Kafé Måken',
    members: ['Marte', 'Ingrid', 'Vilde'],
    lines: [
      { from: 'Vilde', text: 'Hei, kan vi få 20 skoleboller mer på lørdag?' },
      { from: 'Marte', text: 'Hei Vilde! Ja, det ordner vi. De kommer sammen med brødet.' },
      { from: 'Vilde', text: 'Tusen takk!' },
    ],
  },
  {
    company: 'solbakken',
    kind: 'portal',
    title: 'Fjellstua',
    members: ['Marte', 'Ingrid', 'Gunnar'],
    lines: [
      { from: 'Gunnar', text: 'Når kommer brødet i morgen?' },
      { from: 'Nuvra', text: 'Hei Gunnar! Bilen er hos dere mellom 6.30 og 7. Skal den sette kassene ved kjøkkendøra?' },
      { from: 'Gunnar', text: 'Ja, takk. Den er på baksiden.' },
      { from: 'Gunnar', text: `📍 Kjøkkendøra\n${MAP_SEARCH_PAGE}?api=1&query=62.298214,6.832117` },
      { from: 'Nuvra', text: 'Takk, det sier jeg til sjåføren.' },
    ],
  },
  // Only devices can write in the secure ones, so they begin empty.
  { company: 'direct', kind: 'direct', secure: true, members: ['Ingrid', 'Jonas'] },
  { company: 'solbakken', kind: 'group', secure: true, title: 'Lønnssamtaler', members: ['Ingrid', 'Jonas', 'Hanne'] },
]

/** Only in the workspace that people try. */
export const MORE_SCRIPTS: readonly Script[] = [
  {
    company: 'direct',
    kind: 'direct',
    members: ['Piotr', 'Ingrid'],
    hoursAgo: 3,
    help: { Ingrid: { reads: true, language: 'nb', writes: 'pl' } },
    lines: [
      { from: 'Piotr', text: 'Dzień dobry! Piec numer 3 znowu nie trzyma temperatury.' },
      { from: 'Piotr', text: 'Czy serwis przyjedzie w środę, czy mam zadzwonić?' },
    ],
  },
]
