import type { Core, Example } from '../../core/core.ts'
import { document, photo, type SampleFile } from '../../sample/files.ts'
import type { Role } from './access.ts'
import { cardOf } from './cards.ts'
import { addFile, addVersion, change, findFile, newId, type NewVersion } from './changes.ts'
import { addFolder } from './folders.ts'
import { setGrant } from './grants.ts'
import { addSpace } from './spaces.ts'

const DAY_MS = 24 * 3_600_000
const ARCHIVE = 10_000
const CAKES = [
  'Bløtkake', 'Marsipankake', 'Suksessterte', 'Verdens beste', 'Kransekake', 'Napoleonskake', 'Ostekake', 'Eplekake',
  'Ærekake', 'Øyterte', 'Åpningskake',
]

/** What the bakery and the haulier keep in their rooms. */
export function writeDriveSample(core: Core, { size, email, conversation }: Example) {
  const { bodies, db, messages } = core
  const [ingrid, jonas, marte, hanne, ase] = ['Ingrid', 'Jonas', 'Marte', 'Hanne', 'Åse'].map(email) as [
    string, string, string, string, string,
  ]

  for (const { email: owner } of db.all<{ email: string }>('SELECT DISTINCT email FROM employees')) {
    addSpace(core, { kind: 'personal', name: 'Mine filer', company: '', author: owner })
  }
  const room = (company: string, kind: string, name: string, author: string, roles: Record<string, Role> = {}) => {
    const { id } = addSpace(core, { kind, name, company, author })
    for (const [name, role] of Object.entries(roles)) {
      setGrant(core, id, author, { principalType: 'user', principal: email(name), role })
    }
    return id
  }
  const everybody = (id: string, company: string, role: Role) =>
    setGrant(core, id, ingrid, { principalType: 'group', principal: company, role })

  /** Stores a body once, however many versions show it. */
  const stored = new Map<SampleFile, string>()
  const version = (file: SampleFile, name = file.name): NewVersion => {
    const body = stored.get(file) ?? `example-${stored.size + 1}`
    if (!stored.has(file)) bodies.put(body, file.bytes)
    stored.set(file, body)
    return { id: newId(), filename: name, mimeType: file.contentType, size: file.bytes.length, body }
  }
  const add = (spaceId: string, place: string, author: string, daysAgo: number, file: SampleFile, name = file.name) =>
    addFile(before(core, daysAgo), { ...version(file, name), author, spaceId, place }).id

  const shared = room('solbakken', 'company', 'Felles', ingrid, { Jonas: 'manager' })
  everybody(shared, 'solbakken', 'contributor')
  const recipes = addFolder(core, shared, shared, 'Oppskrifter').id
  const pictures = (size === 'full' ? [0.1, 0.35, 0.6, 0.85] : [0.1]).map(hue => photo('kake.png', hue))
  CAKES.slice(0, size === 'full' ? 8 : 2).forEach((cake, index) =>
    add(shared, recipes, index % 2 ? jonas : email('Anders'), 40 - index, pictures[index % pictures.length]!, `${cake}.png`),
  )

  const agreements = addFolder(core, shared, shared, 'Avtaler').id
  const lease = (rent: string) => document('Leieavtale Storgata 4.pdf', ['Leieavtale', 'Storgata 4', '', `Leie: ${rent} kr i måneden`])
  const leaseFile = addFile(before(core, 400), {
    ...version(lease('21 000')),
    fileId: 'leieavtale',
    author: ingrid,
    spaceId: shared,
    place: agreements,
  })
  for (const [daysAgo, rent] of [[200, '22 500'], [12, '23 400']] as const) {
    addVersion(before(core, daysAgo), findFile(core, leaseFile.id), ingrid, version(lease(rent)))
  }
  addFolder(core, shared, shared, 'Lønn', 'e2ee')
  add(shared, shared, ase, 3, document('Åpningstider i sommer.pdf', ['Åpningstider', '', 'Hverdager 7–17', 'Lørdag 8–15']))
  const receipt = add(shared, shared, hanne, 0, document('Kvittering mel.pdf', ['Mølla på Toten', '24 sekker hvete', '8 640 kr']))
  db.run(`UPDATE drive_files SET processing_status = 'processing' WHERE id = ?`, receipt)
  for (const name of ['Gammel vaktliste.pdf', 'Utkast til meny.pdf']) {
    const file = findFile(core, add(shared, shared, jonas, 60, document(name, [name.slice(0, -4)])))
    change(before(core, 5), file, jonas, 'file.trash', { trashed_with: file.id })
  }

  const shop = room('solbakken', 'group', 'Butikk', ase, { Ingrid: 'manager', Daniel: 'contributor', Emil: 'contributor' })
  add(shop, shop, ase, 8, document('Rutiner for kassa.pdf', ['Rutiner for kassa', '', 'Tell kassa før du går.']))
  const loan = room('solbakken', 'dataroom', 'Banklån', ingrid, { Hanne: 'contributor', Marte: 'reader' })
  add(loan, loan, hanne, 20, document('Budsjett.pdf', ['Budsjett', '', 'Nye ovner: 840 000 kr']))
  const work = room('solbakken', 'work', 'Ingrids arbeidsfiler', ingrid)
  add(work, work, ingrid, 2, document('Møtenotater.pdf', ['Møtenotater', '', 'Husk tilbudet til hotellet.']))

  const haulage = room('fjordfrakt', 'company', 'Drift', email('Tariq'), { Ingrid: 'manager' })
  everybody(haulage, 'fjordfrakt', 'contributor')
  const routes = addFolder(core, haulage, haulage, 'Kjøreplaner').id
  add(haulage, routes, email('Tariq'), 6, document('Uke 24.pdf', ['Kjøreplan uke 24', '', 'Mandag: Lina, bil 7']))
  const invoices = addFolder(core, haulage, haulage, 'Fakturaer').id
  for (let number = 2; number <= (size === 'full' ? 31 : 4); number++) {
    const invoice = document(`Faktura ${number}.pdf`, [`Faktura ${number}`, '', `${number * 740} kr`])
    add(haulage, invoices, marte, 62 - number * 2, invoice)
  }

  const drift = conversation('Drift')
  if (drift) {
    messages.post(ingrid, drift.company, drift.id, {
      body: 'Her er den nye leieavtalen.',
      attachments: [cardOf(findFile(core, leaseFile.id))],
      clientToken: 'example-lease',
    })
  }

  if (size === 'small') return
  const archive = addFolder(core, shared, shared, 'Bildearkiv').id
  for (let index = 0; index < ARCHIVE; index++) {
    const name = `${CAKES[index % CAKES.length]} ${Math.floor(index / CAKES.length) + 1}.png`
    add(shared, archive, index % 3 ? jonas : marte, 30 + (index % 900), pictures[index % pictures.length]!, name)
  }
}

/** The same workspace some days ago, for what was written then. */
function before(core: Core, days: number): Core {
  const then = core.clock.now() - days * DAY_MS
  return { ...core, clock: { ...core.clock, now: () => then, iso: (at = then) => core.clock.iso(at) } }
}
