/*
 * Tells the app how to present a company: the menu, the templates for new groups and the channel
 * lists, joined into one manifest. A hash of the manifest serves as its ETag, so an app that
 * already holds the current one gets an empty 304. The second route creates a conversation from
 * one of the same templates, which ties the keys sent out to the keys accepted back.
 */
import { createHash } from 'node:crypto'
import { Refusal } from '../core/answers.ts'
import type { Area } from '../core/core.ts'
import { readBody, text, texts } from '../core/request.ts'
import { channelLists } from './automations/channels.ts'
import { screenEntries } from './screens.ts'

/**
 * The app receives this list in the manifest and sends back a `template_key`. Renaming a key
 * breaks apps that still hold an older manifest, and 'news' is also tested by name when the
 * posting policy is set.
 */
const TEMPLATES = [
  {
    template_key: 'project',
    name: 'Prosjekt',
    description: 'For alle som jobber med det samme',
    kind: 'group',
    appearance: { emoji: '📌' },
  },
  {
    template_key: 'shift',
    name: 'Vaktlag',
    description: 'Bytt vakter og gi beskjeder',
    kind: 'group',
    appearance: { emoji: '🕗' },
  },
  {
    template_key: 'news',
    name: 'Nyhetskanal',
    description: 'Bare eiere skriver, alle leser',
    kind: 'channel',
    appearance: { emoji: '📣' },
  },
]

const entry = (section: 'tabs' | 'drawer', order: number, native: string, label: string, more: object = {}) => ({
  key: `chat://${native}`,
  label,
  icon: native,
  section,
  order,
  native,
  ...more,
})

/** What a company's app looks like: sections, its own pages, and templates for new groups. */
const manifestOf = (company: string) => ({
  version: 'local-1',
  menu: {
    tabs: [
      entry('tabs', 10, 'chats', 'Meldinger', { badge: 'chat_unread' }),
      entry('tabs', 20, 'news', 'Zuriruruz', { badge: 'news_unread' }),
      entry('tabs', 30, 'inbox', 'Arbeid', { badge: 'mail_unread' }),
      entry('tabs', 40, 'meet', 'Møter', { requiresCapability: 'meetings' }),
      entry('tabs', 50, 'nuvra', 'Nuvra'),
      entry('tabs', 60, 'admin', 'Superadmin', { requiresCapability: 'admin' }),
    ],
    drawer: [
      entry('drawer', 10, 'new-message', 'Ny melding', { icon: 'compose' }),
      entry('drawer', 20, 'saved', 'Lagrede meldinger'),
      entry('drawer', 30, 'invite', 'Inviter en kollega'),
      entry('drawer', 35, 'drive', 'Filer', { requiresCapability: 'drive' }),
      // These are kept among the files, so whoever has those has them.
      entry('drawer', 36, 'artifacts', 'Artifacts', { icon: 'artifact', requiresCapability: 'drive' }),
      entry('drawer', 37, 'documents', 'Dokumenter', { requiresCapability: 'documents' }),
      entry('drawer', 37.5, 'vouchers', 'Bilag', { requiresCapability: 'vouchers' }),
      entry('drawer', 38, 'pay', 'Pay', { requiresCapability: 'pay' }),
      entry('drawer', 39, 'calendar', 'Kalender', { requiresCapability: 'calendar' }),
      entry('drawer', 40, 'vault', 'Team-hvelv', { requiresCapability: 'vault' }),
      entry('drawer', 50, 'notifications', 'Varsler', { icon: 'mute' }),
      entry('drawer', 60, 'add-account', 'Legg til konto'),
      ...screenEntries(company),
    ],
  },
  templates: TEMPLATES,
  agents: [],
  vocabulary: { version: 2, node_types: [] },
  features: {},
})

/** Each company tells the app how it looks there. */
export const chatAppArea: Area = {
  routes(app, core) {
    const { conversations, people } = core

    app.get('/api/chat-app/manifest', c => {
      const company = c.req.query('company') ?? ''
      // Comes before anything is built, so the manifest is made only for someone who passes this
      // check.
      people.requireCompany(c.var.me, company)
      // Where both have a field of the same name, the one from `channelLists` wins.
      const manifest = { ...manifestOf(company), ...channelLists(core, company) }
      // Depends on the content alone, so an unchanged manifest keeps its tag without a stored
      // version. The quotes belong to the tag, as HTTP requires them.
      const tag = `"${createHash('sha256').update(JSON.stringify(manifest)).digest('hex').slice(0, 16)}"`
      // Set before the choice below, so both the full answer and the 304 carry it.
      c.header('ETag', tag)
      return c.req.header('if-none-match') === tag ? c.body(null, 304) : c.json(manifest)
    })

    app.post('/api/chat-app/channels', async c => {
      const company = c.req.query('company') ?? ''
      people.requireCompany(c.var.me, company)
      const body = await readBody(c)
      // Compared strictly against the raw body, so a missing key or one that isn't a string finds
      // no template and ends in the 400.
      const template = TEMPLATES.find(({ template_key }) => template_key === body.template_key)
      if (!template) throw new Refusal(400, 'Ukjent mal.')
      // A title of nothing but spaces gives way to the template's name. The kind is spelled out
      // because `TEMPLATES` types it as a plain string. In the news channel only owners may post;
      // the other templates are open.
      const { id } = conversations.create(c.var.me, {
        company,
        kind: template.kind === 'channel' ? 'channel' : 'group',
        members: texts(body.member_emails),
        title: text(body.title).trim() || template.name,
        appearance: template.appearance,
        postingPolicy: template.template_key === 'news' ? 'owners' : 'open',
      })
      // Reads the conversation back through `rows`, so the app gets it as the caller sees it.
      return c.json({ conversation: conversations.rows(c.var.me, { id })[0] })
    })
  },
}
