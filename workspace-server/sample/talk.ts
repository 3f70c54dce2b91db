/**
 * Work talk of a bakery and a haulier, in small exchanges with places for a customer, an article, a time and the like.
 * Each line opens with who speaks in the exchange: a, b or c.
 */
const EXCHANGES = `
a: Vi mangler {antall} {vare} til {kunde}. Har noen sett kassene?
b: De står på rampe 2, bak brettene til {kunde2}.
a: Fant dem. Takk!

a: {kunde} ringte. De vil ha leveringen kl. {tid} i stedet.
b: Det går fint, da tar jeg {kunde2} først.

a: Fakturaen til {kunde} ble på {beløp} kr, men de har bare fått {antall} {vare}.
b: Jeg sender en kreditnota i dag.
c: Kan du legge ved følgeseddelen også? De spør alltid etter den.
b: Ja, den er lagt ved.

a: Hvem kan ta vakta {dag}? Jeg har tannlegetime kl. {tid}.
b: Jeg kan, hvis jeg får slippe {dag2}.
a: Avtale.

a: Ovn 3 holder ikke temperaturen igjen. Den faller til 190 grader etter et kvarter.
b: Har du prøvd å bytte føler?
a: Ja, det hjalp ikke. Jeg ringer service.
b: De kan komme kl. {tid}.

a: Kan vi få inn {antall} {vare} ekstra til {dag}?
b: Da må deigen settes i kveld. Jeg tar det.

a: {bil} må på verksted. Bremsene hyler når det er vått.
b: Sett den ved port 4, så ser jeg på den etter lunsj.
a: Nøkkelen henger på tavla.

a: Noen som har koden til porten hos {kunde}?
b: Sjekk turlista, den står nederst på arket.

a: Kaka på fredag: sjokolade eller gulrot?
b: Gulrot!
c: Sjokolade. Det er jo fredag.
a: Da blir det begge deler 🎂

a: {kunde} klager på at {vare} var for mørke i går.
b: Det stemmer, vi hadde dem inne tre minutter for lenge.
a: Jeg byr på en ny levering uten kostnad.

a: Minner om varetelling {dag} kl. {tid}.
b: Hvem teller fryselageret?
c: Jeg tar det. Ullgenser er med.

a: Hvor mye mel har vi igjen?
b: {antall} sekker hvete og sju sekker rug.
a: Da bestiller jeg før helga.

a: Det er glatt i bakken ved {sted}. Ta det rolig der.
b: Takk for beskjed, jeg kjører rundt.

a: Har {kunde} betalt? Regnskapet viser {beløp} kr utestående.
b: De betalte i går, det ligger bare ikke inne ennå.

a: Kan noen låse opp butikken {dag}? Toget mitt er innstilt.
b: Jeg er der kl. {tid}.
a: Du er gull verdt.

a: Ny kunde fra {dag}: {kunde}. De skal ha {antall} {vare} hver morgen.
b: Legger dem inn på rute 2.
c: Er det innkjøring fra baksiden?
a: Ja, forbi {sted} og inn til venstre.

a: Jeg har lagt ut vaktlista for neste uke.
b: Jeg står på to steder {dag}, er det riktig?
a: Nei, den siste skal være tom. Retter det nå.

a: Brettvaskeren lekker.
b: Skru av vannet under benken, så kommer jeg.

a: {kunde} vil vite om {vare} inneholder nøtter.
b: Ikke i oppskriften, men vi baker dem i samme rom.
a: Da svarer jeg det, og legger ved allergenlista.

a: Ferga er innstilt på grunn av vind. Jeg kommer ikke over til {sted} før kl. {tid}.
b: Jeg ringer {kunde} og sier fra.
a: Si at brødet er like ferskt!

a: Hvem har bestilt {antall} esker servietter?
b: Det skulle stått fire. Beklager.
c: Da er vi dekket til jul 😄

a: Prisen på smør går opp fra månedsskiftet.
b: Hvor mye?
a: Sju prosent. Vi bør se på prisen på {vare}.
b: Jeg lager et forslag til {dag}.

a: Kan du sende timelista di i dag?
b: Den ligger i skuffen. Jeg manglet {dag}, men har ført den nå.

a: {bil} er tom for diesel og jeg står ved {sted}.
b: Kommer med en kanne. Ti minutter.

a: Vi fikk ros av {kunde} i dag. De sier at {vare} er de beste i byen.
b: Så hyggelig! Det sier jeg videre til nattskiftet.

a: Returen fra {kunde} er {antall} {vare}. Det er for mye.
b: Enig, vi setter ned bestillingen fra {dag}.

a: Noen må ta imot varer kl. {tid}. Jeg sitter i møte.
b: Jeg er på lageret hele dagen.

a: Skiltet utenfor butikken blinker.
b: Trafoen er gammel. Jeg har bestilt en ny.

a: Hvilken rute kjører du i dag?
b: Rute 3, med {kunde} og {kunde2} til slutt.
a: Fint, da kan du ta med en pakke til {sted}.

a: Kortterminalen nekter igjen.
b: Prøv å dra ut støpselet og vente ti sekunder.
a: Nå virker den. Hvorfor virker alltid det?

a: Vi har {antall} {vare} til overs. Skal de til matsentralen?
b: Ja, de henter kl. {tid}.

a: Momsoppgaven er levert.
b: Takk! Da kan vi senke skuldrene til neste gang.

a: Kan jeg få fri {dag}? Eldstemann har skoleavslutning.
b: Selvfølgelig. Jeg spør om noen kan bytte.

a: Kassa viser {beløp} kr for mye.
b: Det er gavekortet fra i går, det ble slått inn to ganger.

a: {kunde} trenger en offerte på {antall} {vare} til et bryllup.
b: Når er det?
a: Lørdag om tre uker. De vil ha svar {dag}.
b: Jeg regner på det i kveld.

a: Dekkskift på {bil} er bestilt til {dag} kl. {tid}.
b: Da tar jeg den andre bilen.

a: Har vi fått ny leverandør på kardemomme?
b: Ja, første sekk kom i dag. Den lukter fantastisk.

a: Kjølerommet piper.
b: Døra sto på gløtt. Den er lukket nå.

a: Husk refleksvest på rampa. Det er mørkt til langt på dag.
b: Det henger nye ved døra.

a: Kan noen sjekke om {kunde} fikk pakkseddelen?
b: Sendt på nytt nå.

a: Lærlingen har laget {vare} helt alene i dag.
b: De ble kjempefine!
c: Jeg smakte to. For sikkerhets skyld.

a: Strømmen går kl. {tid} og er borte i en time.
b: Da må deigen være ferdig hevet før det.
a: Setter timeren.

a: Vi er {antall} påmeldt til sommerfesten.
b: Er kjøreturen hjem ordnet?
c: Jeg kjører buss, så det går fint.

a: Noen har parkert foran port 1.
b: Det er meg, flytter med en gang!
`

/**
 * Keys are the names between braces in the exchanges, without a closing digit: `{kunde2}` draws
 * from `kunde`. `antall` and `beløp` are missing because `exchange` makes those numbers itself.
 * Adding or removing an entry changes what the same seed picks from that list.
 */
const SLOTS: Record<string, readonly string[]> = {
  kunde: [
    'Kafé Måken',
    'Bryggen skole',
    'Hotell Utsikten',
    'Lillebekk barnehage',
    'Fiskeriet',
    'Elvebredden sykehjem',
    'Kiosken på torget',
    'Fjellstua',
    'Nærbutikken i Dalen',
    'Båtforeningen',
    'Kantina på rådhuset',
    'Museumskafeen',
    'Skihytta',
    'Legesenteret',
    'Idrettshallen',
    'Gjestgiveriet',
    'Biblioteket',
    'Trelasten',
    'Hagesenteret',
    'Ferjekaia kafé',
    'Folkehøgskolen',
    'Strandhotellet',
    'Bensinstasjonen ved brua',
    'Menighetshuset',
  ],
  vare: [
    'rundstykker',
    'kanelboller',
    'grovbrød',
    'skoleboller',
    'baguetter',
    'hveteknuter',
    'rugbrød',
    'focaccia',
    'wienerbrød',
    'lefser',
    'havrebrød',
    'berlinerboller',
    'pizzabunner',
    'surdeigsbrød',
  ],
  tid: ['06:15', '06:40', '07:30', '08:00', '09:15', '10:00', '10:45', '11:30', '12:15', '13:00', '14:30', '15:45'],
  dag: ['mandag', 'tirsdag', 'onsdag', 'torsdag', 'fredag', 'lørdag'],
  bil: ['Varebilen', 'Den hvite kassebilen', 'Lastebil 7', 'Kjølebilen', 'Bil 12'],
  sted: [
    'brannstasjonen',
    'rundkjøringa',
    'kaia',
    'kirka',
    'den gamle meieribygningen',
    'Nordre bru',
    'idrettsplassen',
  ],
}

/** The same numbers at every start, so that two people who try the same thing see the same thing. */
export type Random = () => number

/**
 * A linear congruential generator: each state follows from the one before, modulo 2 ** 32.
 * `Math.imul` keeps the low 32 bits but may answer a negative number, which `>>> 0` makes unsigned
 * again. Results run from 0 up to, but never including, 1; seed 0 starts at about 0.236. Each
 * generator has its own state, so one more draw anywhere shifts all later draws from that
 * generator and no other.
 */
export function createRandom(seed: number): Random {
  let state = seed >>> 0
  return () => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0
    return state / 2 ** 32
  }
}

/**
 * Takes exactly one draw. The index stays below the length because `random` never reaches 1. The
 * list must not be empty: the `!` only quiets the compiler, and the answer would be undefined.
 */
export function pick<T>(random: Random, items: readonly T[]): T {
  return items[Math.floor(random() * items.length)]!
}

type Turn = { speaker: number; text: string }
/**
 * Done once, when the module loads. Exchanges are parted by a wholly empty line, so a stray space
 * on it would join two of them. The letter becomes a number, a = 0, b = 1, c = 2, and `slice(3)`
 * drops the letter, the colon and the space.
 */
const parsed: Turn[][] = EXCHANGES.trim()
  .split('\n\n')
  .map(exchange => exchange.split('\n').map(line => ({ speaker: line.charCodeAt(0) - 97, text: line.slice(3) })))

/** One exchange with its places filled in; the same customer stays the same through it. */
export function exchange(random: Random): Turn[] {
  // Lives for one call, which keeps a customer the same within an exchange and lets the next
  // exchange draw another. `kunde` and `kunde2` are separate keys, drawn separately, so they may
  // happen to be equal.
  const chosen = new Map<string, string>()
  const fill = (_: string, slot: string) => {
    const known = chosen.get(slot)
    if (known) return known
    let value
    // `antall` runs from 4 to 93. `beløp` is put together from 1 to 48 thousands and a rest of 100
    // to 998, which has three digits without padding. Any other name is looked up without its
    // digit; one that has no list is filled in with the name itself.
    if (slot === 'antall') value = String(4 + Math.floor(random() * 90))
    else if (slot === 'beløp') value = `${1 + Math.floor(random() * 48)} ${String(100 + Math.floor(random() * 899))}`
    else value = pick(random, SLOTS[slot.replace(/\d$/, '')] ?? [slot])
    chosen.set(slot, value)
    return value
  }
  // The parsed turns are shared by all calls, so new objects are made and the originals keep their
  // braces. `\p{L}` with the `u` flag is needed for names like `beløp`, since `\w` doesn't match
  // ø. The capital is set after filling, so a line that opened with `{vare}` would begin with
  // "Lefser", not "lefser".
  return pick(random, parsed).map(({ speaker, text }) => ({
    speaker,
    text: text.replace(/\{(\p{L}+\d?)\}/gu, fill).replace(/^\p{L}/u, letter => letter.toUpperCase()),
  }))
}

/**
 * The same array as the slot, not a copy. `addManyConversations` goes by its order: customers
 * further down get older conversations.
 */
export const CUSTOMERS = SLOTS.kunde!

/** A recipe as bakers pass them on: in columns, which only a code block keeps. */
export function recipe(random: Random): string {
  // From 20 to 90 pieces, in tens.
  const count = 20 + Math.floor(random() * 8) * 10
  // `grams` is for one piece: 62 g of flour for 20 pieces becomes 1240 g. Names fill 14 characters
  // and amounts 7, so a longer name would push its amount out of the column.
  const line = (name: string, grams: number) => `${name.padEnd(14)}${String(Math.round(grams * count)).padStart(7)} g`
  return [
    `Oppskrift på ${count} ${pick(random, SLOTS.vare!)}:`,
    '```',
    line('Hvetemel', 62),
    line('Vann', 38),
    line('Smør', 9 + random() * 4),
    line('Sukker', 4 + random() * 6),
    line('Gjær', 2),
    line('Salt', 1),
    '```',
  ].join('\n')
}

/** The week's figures, as a card. They come as bars, as a line or in shares, and sometimes with a table. */
export function dailyCard(random: Random): unknown {
  // Five days with 400 to 899 loaves each. These draws and the one for waste are the only ones
  // here: a card costs six draws whatever it looks like.
  const sold = ['ma.', 'ti.', 'on.', 'to.', 'fr.'].map(label => ({ label, value: 400 + Math.floor(random() * 500) }))
  const waste = 1 + Math.floor(random() * 6)
  // Thursday is skipped by the empty place. The cast holds as long as `sold` has five days.
  const [monday, tuesday, wednesday, , friday] = sold.map(({ value }) => value) as [number, number, number, number, number]
  // On a tie the earlier day wins, as only a larger value replaces it. `days` then compares
  // objects and not values, so just one day is emphasised.
  const best = sold.reduce((most, day) => (day.value > most.value ? day : most))
  // Reuses the figures of Monday to Wednesday instead of drawing new ones.
  const shares = [
    { label: 'Butikken', value: monday, valueLabel: String(monday) },
    { label: 'Hotellene', value: tuesday, valueLabel: String(tuesday) },
    { label: 'Kafeene', value: wednesday, valueLabel: String(wednesday) },
  ]
  const days = sold.map(day => (day === best ? { ...day, emphasis: true, valueLabel: `${day.value} brød` } : day))
  // All three are built and one is used, chosen by Monday's figure: 400 leaves 1 when divided by
  // 3, which gives the line.
  const charts = [
    { type: 'chart', form: 'bars', points: days, caption: 'Brød per dag' },
    { type: 'chart', form: 'line', points: days, reference: { value: 600, label: 'Mål' }, caption: 'Brød per dag, mot målet' },
    { type: 'chart', form: 'split', points: shares, caption: 'Hvem som kjøpte dem' },
  ]
  const table = {
    type: 'table',
    columns: [{ label: 'Kunde' }, { label: 'Brød', align: 'end' }, { label: 'Endring', align: 'end' }],
    rows: [
      ['Hotell Utsikten', String(tuesday), { text: '+8 %', tone: 'ok' }],
      ['Kafé Måken', String(Math.round(wednesday / 3)), { text: '−3 %', tone: 'bad' }],
    ],
  }
  // Waste of 5 or 6 percent is marked as bad. The table comes along when Friday's figure is odd,
  // so 401 shows it and 400 doesn't.
  return {
    blocks: [
      { type: 'heading', title: 'Solgt denne uka', eyebrow: 'Butikken' },
      {
        type: 'facts',
        layout: 'row',
        items: [
          { label: 'Brød', value: String(friday) },
          { label: 'Svinn', value: `${waste} %`, tone: waste > 4 ? 'bad' : 'ok' },
        ],
      },
      charts[monday % charts.length],
      ...(friday % 2 ? [table] : []),
    ],
    fallback: 'Solgt denne uka',
  }
}
