/** One document of each kind, as people and agents would write them. Times count from `now`, so claimed steps are fresh. */
export function exampleArtifacts(now: Date): Readonly<Record<string, Record<string, unknown>>> {
  const ago = (minutes: number) => new Date(now.getTime() - minutes * 60_000).toISOString()
  return { plan: plan(ago), design, document, diagram, code, table, changes: changes(ago), numbers, archived }
}

type Ago = (minutes: number) => string

const plan = (ago: Ago) => ({
  title: 'Nytt bakeri i Molde',
  format: 'plan',
  summary: 'Alt som må på plass før vi åpner dørene i Storgata 14 lørdag 15. august.',
  owner: 'Ingrid Solheim',
  status: 'active',
  task_key: 'BAK-14',
  product: 'Butikker',
  resource_links: [
    { kind: 'doc', url: 'https://example.no/leieavtale', label: 'Leieavtale, signert' },
    { kind: 'page', url: 'https://example.no/budsjett', label: 'Budsjett' },
  ],
  content: 'Vi åpner med **åtte ansatte** og samme utvalg som i Ålesund. Alt som koster over 50 000 kroner, avklares med Ingrid først.',
  tasks: [
    { id: 'lokale', title: 'Leie lokale', status: 'done', updated_at: ago(9000), detail: 'Ti års avtale med rett til å si opp etter tre. Overtakelse 1. juni.' },
    { id: 'godkjenning', title: 'Få godkjenning fra Mattilsynet', status: 'done', updated_at: ago(4300) },
    { id: 'ovner', title: 'Kjøpe ovner og eltemaskin', status: 'doing', updated_at: ago(26),
      detail: 'Tre tilbud er inne:\n- Nordisk Bakeriutstyr: 412 000 kr, levering uke 27\n- Steinovn AS: 389 000 kr, levering uke 31\n- Brukt fra Kristiansund: 175 000 kr, uten garanti',
      assignment: { agent: { id: 'innkjop-agent', name: 'Innkjøp' }, claimed_at: ago(26), lease_until: ago(-19), note: 'Sammenligner strømforbruk' } },
    { id: 'ansette', title: 'Ansette to bakere og fire i butikken', status: 'doing', updated_at: ago(190),
      assignment: { agent: 'rekruttering', claimed_at: ago(190), lease_until: ago(95) } },
    { id: 'kasse', title: 'Sette opp kasse og betalingsterminal', status: 'blocked', detail: 'Venter på fiber. Telenett kommer **torsdag**.', updated_at: ago(1500) },
    { id: 'skilt', title: 'Bestille skilt til fasaden' },
    { id: 'apning', title: 'Planlegge åpningsdagen', detail: 'Gratis kanelboller til de hundre første.' },
  ],
  activity: [
    { at: ago(26), event: 'progress', agent: 'innkjop-agent', step: 'ovner', note: 'Fikk svar fra `Steinovn AS`: levering tidligst i uke 31.' },
    { at: ago(190), event: 'claimed', agent: 'rekruttering', step: 'ansette' },
    { at: ago(1500), event: 'blocked', agent: 'butikkdrift', step: 'kasse', note: 'Fiberen mangler.' },
    { at: ago(4300), event: 'finished', agent: 'butikkdrift', step: 'godkjenning', note: 'Status: done.' },
  ],
})

const design = {
  title: 'Nettbutikk',
  kind: 'design',
  format: 'html',
  content: `<style>
  .shop { max-width: 960px; margin: 0 auto; padding: 32px 20px 64px; }
  .shop header { display: flex; justify-content: space-between; align-items: center; gap: 16px; }
  .goods { display: grid; grid-template-columns: repeat(auto-fill, minmax(200px, 1fr)); gap: 20px; margin-top: 28px; }
  .ware { padding: 16px; border: 1px solid var(--zelto-line); border-radius: 16px; }
  .ware figure { display: grid; place-items: center; height: 130px; margin: 0 0 12px; border-radius: 10px; background: #ffe6cc; font-size: 56px; }
  .ware button, .cart { padding: 8px 16px; border: 0; border-radius: 999px; background: #152022; color: #fff; font: inherit; cursor: pointer; }
  .cart { background: #ff9220; color: #152022; }
</style>
<div class="shop">
  <header><h1>Solbakken bakeri</h1><button class="cart">Kurv: <b id="count">0</b></button></header>
  <p>Bestill før klokka 18, hent ferskt brød i morgen.</p>
  <div class="goods">
    <div class="ware"><figure>🍞</figure><b>Grovbrød</b><p>49 kr</p><button>Legg i kurv</button></div>
    <div class="ware"><figure>🥐</figure><b>Croissant</b><p>32 kr</p><button>Legg i kurv</button></div>
    <div class="ware"><figure>🥯</figure><b>Bagel</b><p>29 kr</p><button>Legg i kurv</button></div>
    <div class="ware"><figure>🥨</figure><b>Saltkringle</b><p>35 kr</p><button>Legg i kurv</button></div>
  </div>
</div>
<script>
  for (const button of document.querySelectorAll('.ware button')) {
    button.onclick = () => { document.getElementById('count').textContent++ }
  }
</script>`,
  tabs: [
    {
      id: 'flyt',
      title: 'Flyt',
      format: 'svg',
      content: `<svg viewBox="0 0 720 150" xmlns="http://www.w3.org/2000/svg" font-family="sans-serif" font-size="15" text-anchor="middle">
  <g fill="#fff3e6" stroke="#c67f36"><rect x="10" y="40" width="150" height="60" rx="12"/><rect x="285" y="40" width="150" height="60" rx="12"/><rect x="560" y="40" width="150" height="60" rx="12"/></g>
  <g stroke="#5d6668" stroke-width="2" fill="none"><path d="M165 70h110m-9-7 9 7-9 7"/><path d="M440 70h110m-9-7 9 7-9 7"/></g>
  <text x="85" y="75">Velg varer</text><text x="360" y="75">Betal</text><text x="635" y="75">Hent i butikken</text>
</svg>`,
    },
    {
      id: 'notater',
      title: 'Notater',
      summary: 'Fra gjennomgangen med butikkene',
      content: '## Hva butikkene ba om\n- Varene må kunne skjules når de er utsolgt\n- Kvitteringen trenger *hentetid*\n\n## Åpent\n> Skal vi ta betalt for posen?',
      updated_at: '2026-05-04T08:12:00.000Z',
      updated_by: 'design-agent',
    },
  ],
}

const document = {
  title: 'Slik jobber vi hjemmefra',
  format: 'markdown',
  summary: 'Gjelder fra 1. juni for alle som har kontorplass i Molde og Ålesund.',
  owner: 'Personal',
  status: 'active',
  product: 'Personal',
  area: 'arbeidsmiljo',
  review_due: '2027-06-01',
  content: 'Du kan jobbe hjemme **inntil to dager i uka** når teamet er enig. Det viktigste er at vi treffer hverandre, så *tirsdag og torsdag* er faste kontordager.\n\nSpørsmål? Les mer på https://example.no/hjemmekontor eller skriv i `#personal`.',
  sections: [
    { id: 'utstyr', type: 'overview', title: 'Utstyr', summary: 'Hva vi dekker, og hvem du spør.',
      text: '| Utstyr | Dekkes | Hvem |\n|:--|--:|:-:|\n| Skjerm | 3 500 kr | Kari |\n| Stol | 4 000 kr | Kari |\n| Nett | 300 kr per måned | Lønn |\n\nAlt annet avtales med lederen din.' },
    { id: 'sikkerhet', type: 'design', title: 'Sikkerhet',
      text: '1. Lås maskinen når du går fra den.\n2. Bruk VPN på fremmede nett:\n\n```sh\nzelto vpn --start\n```\n\n3. Ta aldri med personalmapper hjem.' },
    { id: 'forsikring', type: 'research', title: 'Forsikring', text: 'Yrkesskadeforsikringen gjelder også hjemme, men bare i arbeidstida. Vi har bekreftet det med [forsikringsselskapet](https://example.no/forsikring).' },
  ],
  decisions: [
    { id: 'dager', decision: 'To dager i uka, ikke tre', rationale: 'Forsøket i vinter viste at møtene led når mer enn halvparten var borte.',
      rejected_options: [{ option: 'Tre dager', why: 'for få felles dager' }, 'Fritt valg'],
      evidence: ['Medarbeiderundersøkelsen, mars 2026', 'Referat fra AMU 12. mai'], review_trigger: 'flere enn ti søker om unntak' },
  ],
  open_questions: ['Hva gjør vi med dem som pendler fra Kristiansund?', 'Skal lærlinger ha samme ordning?'],
}

const diagram = {
  title: 'Fra bestilling til levering',
  kind: 'diagram',
  format: 'svg',
  summary: 'Hva som skjer fra en kunde bestiller, til varene står på trappa.',
  content: `<svg viewBox="0 0 760 260" xmlns="http://www.w3.org/2000/svg" font-family="sans-serif" font-size="15" text-anchor="middle">
  <g fill="none" stroke="#152022" stroke-width="2">
    <rect x="20" y="20" width="170" height="64" rx="14"/><rect x="295" y="20" width="170" height="64" rx="14"/><rect x="570" y="20" width="170" height="64" rx="14"/>
    <path d="M380 150l85 42-85 42-85-42z"/><rect x="570" y="160" width="170" height="64" rx="14"/>
    <path d="M190 52h97m-9-7 9 7-9 7M465 52h97m-9-7 9 7-9 7M380 84v58m-7-9 7 9 7-9M465 192h97m-9-7 9 7-9 7"/>
  </g>
  <text x="105" y="57">Bestilling</text><text x="380" y="57">Plukk på lageret</text><text x="655" y="57">Kvittering</text>
  <text x="380" y="197">Alt på lager?</text><text x="655" y="197">Sjåføren kjører</text><text x="515" y="182" font-size="13">ja</text>
</svg>`,
  sections: [{ id: 'tider', title: 'Tider', text: 'Plukk tar **40 minutter** i snitt. Bestillinger etter klokka 14 går neste dag.' }],
}

const code = {
  title: 'Frakt per ordre',
  kind: 'code',
  format: 'code',
  language: 'sql',
  summary: 'Kjøres hver natt; svaret går til rapporten «Logistikk».',
  content: `-- Snittet av de siste 30 dagene, uten hentede ordrer
select region,
       count(*) as ordrer,
       round(avg(frakt), 2) as frakt_per_ordre
from ordrer
where levering <> 'hent' and dato > current_date - 30
group by region
having count(*) >= 10
order by frakt_per_ordre desc;`,
}

const table = {
  title: 'Priser',
  format: 'table',
  summary: 'Utsalgspriser fra mandag, med merverdiavgift.',
  columns: [
    { key: 'vare', label: 'Vare' },
    { key: 'gruppe', label: 'Gruppe' },
    { key: 'pris', label: 'Pris, kr', align: 'right', numeric: true },
    { key: 'solgt', label: 'Solgt i april', align: 'right', numeric: true },
    { key: 'merknad', label: 'Merknad' },
  ],
  rows: [
    ['Grovbrød', 'Brød', 49, '3 120'], ['Loff', 'Brød', 42, '1 875'], ['Surdeigsbrød', 'Brød', 69, '2 410', 'Bare fredag og lørdag'],
    ['Kanelbolle', 'Søtt', 35, '5 060'], ['Ålesundsbolle', 'Søtt', 38, '840', 'Ny'], ['Eplekake', 'Søtt', 45, '615'],
    ['Zimtstern', 'Søtt', 25, '99', 'Sesong: desember'], ['Ostebrød', 'Mat', 59, '1 234,5'], ['Suppe med brød', 'Mat', 95, '430'],
    ['Kaffe', 'Drikke', 32, '6 900'], ['Eplemost', 'Drikke', 39, '720'],
  ].map(([vare, gruppe, pris, solgt, merknad]) => ({ vare, gruppe, pris, solgt, merknad })),
}

const changes = (ago: Ago) => ({
  title: 'Kassen i nettbutikken',
  kind: 'design',
  format: 'markdown',
  summary: 'Hvordan betalingen virker, og hva som er endret siden sist.',
  product: 'Nettbutikk',
  content: 'Kassen har tre steg: kurv, betaling og kvittering. Ingen av dem trenger konto.',
  sections: [{ id: 'betaling', type: 'design', title: 'Betaling', text: 'Kortet belastes først når varene er plukket.' }],
  doc_sync: { mode: 'ai', sections: ['betaling'] },
  changes: [
    { id: 'solbakken/nettbutikk#318', title: 'Trekk beløpet når varene er plukket', state: 'merged', checks: 'passing', doc: 'updated',
      url: 'https://example.no/nettbutikk/318', repo: 'solbakken/nettbutikk', branch: 'betal-ved-plukk', author: 'Jonas Berg', at: ago(2900),
      sha: '8f2c41d9ab', documented_sha: '8f2c41d9ab', documented_at: ago(2800),
      commits: [{ sha: '8f2c41d9ab', message: 'Capture the payment after picking' }, { sha: '1b7e90c2aa', message: 'Show the reserved amount' }] },
    { id: 'solbakken/nettbutikk#321', title: 'La kunden velge hentetid', checks: 'failing', at: ago(300), author: 'Kari Nes', repo: 'solbakken/nettbutikk' },
    { id: 'v2.8.0', kind: 'release', title: 'Versjon 2.8', doc: 'skipped', doc_note: 'Bare rettelser som ingen merker.', at: ago(5000) },
    { id: 'solbakken/nettbutikk#297', title: 'Rabattkoder', state: 'closed', doc: 'failed', at: ago(9000) },
  ],
})

const numbers = {
  title: 'Salget denne uken',
  kind: 'app',
  format: 'html',
  data: ['owner.sales'],
  content: `<main>
  <div class="eyebrow">Levende tall</div>
  <h1>Salget denne uken</h1>
  <p class="summary" id="state">Henter tallene …</p>
  <div class="scroll"><table><thead><tr><th scope="col">Butikk</th><th scope="col" style="text-align:right">Omsetning</th></tr></thead><tbody id="rows"></tbody></table></div>
</main>
<script>
  const state = document.getElementById('state')
  const show = async () => {
    const { rows, as_of } = await zelto.data('owner.sales')
    state.textContent = as_of ? 'Per ' + new Date(as_of).toLocaleString('nb') : ''
    for (const { name, amount } of rows) {
      const row = document.getElementById('rows').insertRow()
      row.insertCell().textContent = name
      const cell = row.insertCell()
      cell.style.textAlign = 'right'
      cell.textContent = Number(amount).toLocaleString('nb') + ' kr'
    }
  }
  if (window.zelto) show().catch(error => { state.textContent = error.message })
  else state.textContent = 'Åpne siden i Zelto for å se tallene.'
</script>`,
}

const archived = {
  title: 'Sommerkampanjen 2025',
  format: 'markdown',
  summary: 'Plakater, tilbud og bemanning for juli.',
  status: 'archived',
  archive: { reason: 'superseded', at: '2026-02-03', note: 'Ny kampanje med færre tilbud.', by: 'Ingrid Solheim', superseded_by: 'KAM-26' },
  tags: ['Kampanje', 'sommer', 'butikk'],
  epic: 'Kampanjer',
  owner: 'Markedsføring',
  content: '# Tilbudene\nTo for én på iskaffe, og **20 % på bakst** etter klokka 16.\n\n# Det vi lærte\n- Skiltene kom for sent\n- Iskaffen gikk tom tre ganger\n\n---\n\n1. Bestill skilt i april\n2. Doble lageret av is',
}
