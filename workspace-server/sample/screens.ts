/** Pages that the companies add to the app. Between them they use every kind of node. */

export type Screen = {
  /**
   * In the three screens below, `label` and `title` hold the same text, so a change to one usually
   * belongs in the other as well.
   */
  label: string
  icon: string
  title: string
  /** `conversation` finds the id of a conversation by its title. */
  body: (conversation: (title: string) => string) => Node[]
}
/**
 * A tree of plain data. `type` is any string and `props` holds unknown values, so the compiler
 * doesn't notice a misspelt node type, prop or path.
 */
type Node = {
  type: string
  /**
   * None of the screens below sets it.
   */
  id?: string
  props?: Record<string, unknown>
  children?: Node[]
  /**
   * Belongs to the node that holds it and to the nodes beneath. `body` is optional: the production
   * page sends `{ day: 'today' }`, while the two fleet summaries send nothing.
   */
  dataSource?: { kind: string; endpoint: string; body?: Record<string, unknown> }
}

/**
 * The page node holds the only data source. The cards, chart, list and table beneath it carry just
 * a `path`, such as `today.loaves` or `week`, so moving one of them out of the page would part it
 * from its figures.
 */
const production: Screen = {
  label: 'Dagens produksjon',
  icon: 'spotlight',
  title: 'Dagens produksjon',
  // A function and not a fixed list, because a conversation gets its id when it is written. The
  // title is the only link, so `Produksjon` here has to match the title of the conversation letter
  // for letter.
  body: conversation => [
    {
      type: 'page',
      dataSource: { kind: 'summary', endpoint: '/api/reports/production', body: { day: 'today' } },
      children: [
        {
          type: 'stat-row',
          props: {
            cards: [
              { label: 'Brød i dag', path: 'today.loaves', deltaPath: 'today.change', hint: 'Mot samme dag forrige uke' },
              { label: 'Svinn', path: 'today.waste', format: 'pct' },
              { label: 'Omsetning', path: 'today.sales', format: 'nok', decimals: 0 },
            ],
          },
        },
        { type: 'summary-chart', props: { title: 'Brød per dag', path: 'week', xKey: 'day', series: [{ key: 'loaves' }, { key: 'waste' }] } },
        { type: 'bar-list', props: { title: 'Sorter', path: 'kinds', labelKey: 'kind', valueKey: 'loaves' } },
        {
          type: 'summary-table',
          props: {
            title: 'Brett for brett',
            path: 'trays',
            columns: [
              { key: 'kind', header: 'Sort' },
              { key: 'loaves', header: 'Brød', format: 'int' },
              { key: 'out', header: 'Ute av ovnen', format: 'datetime' },
              { key: 'oven', header: 'Ovn' },
              { key: 'baker', header: 'Baker' },
            ],
          },
        },
        {
          type: 'conversation',
          props: { conversation_id: conversation('Produksjon'), title: 'Produksjon', hint: 'Spør dem som står ved ovnene' },
        },
        { type: 'query-table', props: { original_type: 'pivot' } },
      ],
    },
  ],
}

/**
 * Has no data source: the figures stand in the tree itself. The stack carries them in `data`, and
 * each field of the `record-detail` inside it names one of those keys, so `path: 'owed'` stands
 * for 18450. The discount is written as the fraction 0.125, not as 12.5.
 */
const customer: Screen = {
  label: 'Kafé Måken',
  icon: 'company',
  title: 'Kafé Måken',
  // The children of the template say where they belong with `slot`: `side`, `hero` or `actions`.
  // The tabs name no slot. The order of the list therefore isn't the only thing that places a
  // node.
  body: conversation => [
    {
      type: 'template:detail@v1',
      props: { title: 'Avtalen', subtitle: 'Fast kunde siden 2019' },
      children: [
        {
          type: 'markdown',
          props: {
            slot: 'side',
            title: 'Notater',
            text: 'Vilde vil ha **to kasser** ved bakdøra.\n\n- Ikke nøtter i skolebollene\n- Faktura den 1. i måneden',
          },
        },
        {
          type: 'stack',
          props: {
            slot: 'hero',
            data: { since: '2019-03-05', discount: 0.125, owed: 18450, phone: '+47 70 10 20 30', contact: 'Vilde Naustdal' },
          },
          children: [
            {
              type: 'record-detail',
              props: {
                fields: [
                  { label: 'Kontakt', path: 'contact' },
                  { label: 'Telefon', path: 'phone' },
                  { label: 'Kunde siden', path: 'since', format: 'date' },
                  { label: 'Rabatt', path: 'discount', format: 'pct' },
                  { label: 'Utestående', path: 'owed', format: 'nok' },
                ],
              },
            },
          ],
        },
        {
          type: 'tabs',
          children: [
            {
              type: 'tab',
              children: [
                {
                  type: 'list',
                  props: {
                    title: 'Bestiller hver uke',
                    items: [{ label: 'Rundstykker', value: 120 }, { label: 'Skoleboller', value: 40 }, { label: 'Grovbrød', value: 12 }],
                  },
                },
              ],
            },
            {
              type: 'tab',
              children: [
                {
                  type: 'section',
                  props: { title: 'Klager' },
                  children: [{ type: 'list', props: { items: [], emptyText: 'Ingen klager i år' } }],
                },
              ],
            },
          ],
        },
        {
          type: 'conversation',
          props: { slot: 'actions', conversation_id: conversation('Kafé Måken'), title: 'Skriv til Vilde' },
        },
        { type: 'web-view', props: { slot: 'side', title: 'Menyen deres', url: 'https://kafemaken.example/meny' } },
        { type: 'feed', props: { slot: 'side' } },
      ],
    },
  ],
}

/**
 * Two summaries with a data source each, so a path counts only within its own: `driving` and
 * `trucks` go with the fleet report, `litres` with the fuel report.
 */
const fleet: Screen = {
  label: 'Flåten i dag',
  icon: 'grid',
  title: 'Flåten i dag',
  // Needs no conversation and leaves out the parameter, which the type allows. The last three
  // templates come from one `map`, where `index` picks the title and the empty text from two
  // parallel arrays: `draft` has index 1 and gets the second of each. A new name needs an entry at
  // the same place in both arrays, or its texts are undefined. Their lists have no items, only the
  // text for an empty list.
  body: () => [
    {
      type: 'summary',
      dataSource: { kind: 'summary', endpoint: '/api/reports/fleet' },
      children: [
        { type: 'stat-card', props: { label: 'Biler på veien', path: 'driving' } },
        { type: 'summary-cards', props: { title: 'Bilene', path: 'trucks', titleKey: 'name', subtitleKey: 'where' } },
        { type: 'summary-cards', props: { title: 'På verksted', path: 'repairs', emptyText: 'Alle bilene går' } },
      ],
    },
    {
      type: 'grid',
      children: [
        {
          type: 'summary',
          dataSource: { kind: 'summary', endpoint: '/api/reports/fuel' },
          children: [{ type: 'stat-card', props: { label: 'Diesel', path: 'litres' } }],
        },
        { type: 'live-map', props: { title: 'Kartet', original_type: 'live-map' } },
        { type: 'fallback', props: { title: 'Kjørebøker', href: '/sider/kjoreboker' } },
      ],
    },
    {
      type: 'template:overview@v1',
      props: { title: 'Fergene' },
      children: [{ type: 'markdown', props: { text: 'Fergen kl. 10.15 er innstilt. Neste går **11.45**.' } }],
    },
    ...(['list', 'draft', 'control'] as const).map((name, index) => ({
      type: `template:${name}@v1`,
      props: { title: ['Uten sjåfør', 'Ruter som er på vei til å bli faste', 'Kontroller'][index] },
      children: [{ type: 'list', props: { emptyText: ['Alle rutene har sjåfør', 'Ingen forslag ennå', 'Ingen i dag'][index] } }],
    })),
  ],
}

/** By company and by the name in their addresses. */
export const SCREENS: Readonly<Record<string, Readonly<Record<string, Screen>>>> = {
  solbakken: { 'produksjon': production, 'kafe-maken': customer },
  fjordfrakt: { flaten: fleet },
}
