/*
 * Fills a workspace with example rooms, folders, files and the traces people leave on them. Files
 * go through one writer, which keeps equal bytes once, and their dates are set by handing the
 * ordinary drive functions a core whose clock stands some days back. Rooms come first, then
 * folders and files, and only then the comments, grants, links and chat cards that refer to them
 * by id. The small size ends after those traces; otherwise a large picture archive is written
 * straight with SQL and documents are shared in conversations.
 */
import type { Core, Example } from '../../core/core.ts'
import { document, photo, type SampleFile } from '../../sample/files.ts'
import { samplePage } from '../../sample/pages.ts'
import { ROLES, type Role } from './access.ts'
import { cardOf } from './cards.ts'
import { addFile, addVersion, change, findFile, newId, note, searchText, type NewVersion } from './changes.ts'
import { addFolder } from './folders.ts'
import { setGrant } from './grants.ts'
import { addLink } from './links.ts'
import { nameKey } from './nameKey.ts'
import { addSpace } from './spaces.ts'
import type { FileRow } from './tables.ts'

const DAY_MS = 24 * 3_600_000
/**
 * The models already added to the folder count towards this number.
 */
const ARCHIVE_SIZE = 10_000
/**
 * The last three begin with Æ, Ø and Å, which `nameKey` sorts behind z. The recipes take eight
 * names at most, so these three turn up only in the archive.
 */
const CAKES = [
  'Bløtkake', 'Marsipankake', 'Suksessterte', 'Verdens beste', 'Kransekake', 'Napoleonskake', 'Ostekake', 'Eplekake',
  'Ærekake', 'Øyterte', 'Åpningskake',
]

/** Messages name these documents, so they keep their ids when the examples are written anew. */
const LEASE = 'leieavtale'
const HOURS = 'apningstider'
/**
 * This id and the next must equal what `page` builds from 'plan' and 'design'. If they differ,
 * grants, links and cards point at files that are not there.
 */
const PLAN = 'artifact-plan'
const DESIGN = 'artifact-design'

/** What the bakery and the haulier keep in their rooms. */
export function writeDriveSample(core: Core, example: Example) {
  const { email, size } = example
  const { db } = core
  const writer = createWriter(core, example)
  const { addRoom, add } = writer
  // Each picture is made once and reused under many names. The writer knows it again by its
  // `bytes` object, so making it anew for each cake would store it anew.
  const pictures = (size === 'full' ? [0.1, 0.35, 0.6, 0.85] : [0.1]).map(hue => photo('kake.png', hue))
  const cake = (index: number, name: string) => ({ ...pictures[index % pictures.length]!, name })

  // An email with several employee rows still gets one personal room, thanks to DISTINCT.
  for (const { email: owner } of db.all<{ email: string }>('SELECT DISTINCT email FROM employees')) {
    addSpace(core, { kind: 'personal', name: 'Mine filer', company: '', author: owner })
  }

  const shared = addRoom('solbakken', 'company', 'Felles', 'Ingrid', { Jonas: 'manager' }, 'contributor')
  const recipes = writer.addFolder(shared, 'Oppskrifter')
  for (const [index, name] of CAKES.slice(0, size === 'full' ? 8 : 2).entries()) {
    add(recipes, index % 2 ? 'Jonas' : 'Anders', 40 - index, cake(index, `${name}.png`))
  }
  const lease = (rent: string) =>
    document('Leieavtale Storgata 4.pdf', ['Leieavtale', 'Storgata 4', '', `Leie: ${rent} kr i måneden`])
  add(writer.addFolder(shared, 'Avtaler'), 'Ingrid', 400, lease('21 000'), LEASE)
  // Oldest first, on top of the first version from 400 days ago: 21 000, then 22 500, then 23 400
  // as the current one. The file is looked up again each time, so that `addVersion` starts from
  // the row as the previous round left it.
  for (const [daysAgo, rent] of [[200, '22 500'], [12, '23 400']] as const) {
    addVersion(before(core, daysAgo), findFile(core, LEASE), email('Ingrid'), writer.store(lease(rent)))
  }
  // Called directly, because the writer's own `addFolder` has no argument for encryption.
  addFolder(core, shared.spaceId, shared.place, 'Lønn', 'e2ee')
  const hours = ['Åpningstider', '', 'Hverdager 7–17', 'Lørdag 8–15']
  add(shared, 'Åse', 8, document('Åpningstider i sommer.pdf', hours), HOURS)
  const receipt = add(shared, 'Hanne', 0, document('Kvittering mel.pdf', ['Mølla på Toten', '24 sekker hvete', '8 640 kr']))
  // Set by hand, so that one example file shows as still being processed.
  db.run(`UPDATE drive_files SET processing_status = 'processing' WHERE id = ?`, receipt.id)
  for (const name of ['Gammel vaktliste', 'Utkast til meny']) {
    const file = add(shared, 'Jonas', 60, document(`${name}.pdf`, [name]))
    // The file carries its own id in `trashed_with`, meaning it was trashed by itself. Any id
    // there makes its status 'trashed'.
    change(before(core, 5), file, email('Jonas'), 'file.trash', { trashed_with: file.id })
  }

  const shop = addRoom('solbakken', 'group', 'Butikk', 'Åse', { Ingrid: 'manager', Daniel: 'contributor', Emil: 'contributor' })
  add(shop, 'Åse', 8, document('Rutiner for kassa.pdf', ['Rutiner for kassa', '', 'Tell kassa før du går.']))
  const loan = addRoom('solbakken', 'dataroom', 'Banklån', 'Ingrid', { Hanne: 'contributor', Marte: 'reader' })
  const budget = add(loan, 'Hanne', 20, document('Budsjett.pdf', ['Budsjett', '', 'Nye ovner: 840 000 kr']))
  const work = addRoom('solbakken', 'work', 'Ingrids arbeidsfiler', 'Ingrid')
  add(work, 'Ingrid', 2, document('Møtenotater.pdf', ['Møtenotater', '', 'Husk tilbudet til hotellet.']))

  const haulage = addRoom('fjordfrakt', 'company', 'Drift', 'Tariq', { Ingrid: 'manager' }, 'contributor')
  const plan = document('Uke 24.pdf', ['Kjøreplan uke 24', '', 'Mandag: Lina, bil 7'])
  add(writer.addFolder(haulage, 'Kjøreplaner'), 'Tariq', 6, plan)
  const invoices = writer.addFolder(haulage, 'Fakturaer')
  // Full size gives 30 invoices, from number 2 (60 days ago) to 31 (2 days ago); small gives
  // three. They also show sorting by value: `nameKey` turns 'Faktura 2' into 'faktura 12' and
  // 'Faktura 10' into 'faktura 210', so 2 comes before 10.
  for (let number = 2; number <= (size === 'full' ? 31 : 4); number++) {
    const lines = [`Faktura ${number}`, '', `${number * 740} kr`]
    add(invoices, 'Marte', 64 - number * 2, document(`Faktura ${number}.pdf`, lines))
  }

  const page = (where: Place, author: string, daysAgo: number, name: string) => {
    const file = samplePage(name, core.clock)
    add(where, author, daysAgo, file, `artifact-${name}`, file.title)
  }
  const pages = writer.addFolder(shared, 'Artifacts')
  const shops = writer.addFolder(pages, 'Butikker')
  // 0.02 days is about 29 minutes ago.
  page(shops, 'Ingrid', 0.02, 'plan')
  page(writer.addFolder(shops, 'Arkiv'), 'Ingrid', 120, 'archived')
  const webShop = writer.addFolder(pages, 'Nettbutikk')
  page(webShop, 'Jonas', 28, 'design')
  page(webShop, 'Jonas', 2, 'changes')
  page(writer.addFolder(pages, 'Eierinnsikt'), 'Hanne', 3, 'numbers')
  page(writer.addFolder(pages, 'Personal'), 'Ingrid', 9, 'document')
  page(writer.addFolder(writer.addFolder(shop, 'Artifacts'), 'Salg'), 'Åse', 5, 'table')
  const guides = writer.addFolder(writer.addFolder(haulage, 'Artifacts'), 'Logistikk')
  page(guides, 'Tariq', 14, 'diagram')
  page(guides, 'Tariq', 45, 'imported')
  page(guides, 'Marte', 70, 'code')

  // The budget was added without a fixed id, so its row is handed over.
  writeTraces(core, example, budget)
  if (size === 'small') return
  add(recipes, 'Anders', 1, photo('Bryllupskake i full størrelse.png', 0.5, 4000))
  const archive = writer.addFolder(shared, 'Bildearkiv')
  // One model for each picture. `fillArchive` copies room, folder, type and body from these rows,
  // so they must be in place before it runs.
  fillArchive(core, pictures.map((_, index) => add(archive, 'Marte', 30, cake(index, `Kake ${index + 1}.png`))))
  shareInConversations(core, example)
}

/**
 * Where something is put. At the root of a room both fields hold the room's id, which `folderIdOf`
 * later reads as no folder.
 */
type Place = { spaceId: string; place: string }

function createWriter(core: Core, { email }: Example) {
  // Keyed by the array object itself, not by its content: two equal arrays made separately count
  // as two bodies.
  const bodies = new Map<Uint8Array, string>()
  /** Keeps the same bytes once, however many files show them. */
  const store = ({ name, contentType, bytes }: SampleFile): NewVersion => {
    // Names follow the size of the map, so the third distinct array becomes 'example-3'. The name
    // must be settled before the array is entered below. A second writer on the same core would
    // begin at 'example-1' again.
    const body = bodies.get(bytes) ?? `example-${bodies.size + 1}`
    if (!bodies.has(bytes)) core.bodies.put(body, bytes)
    bodies.set(bytes, body)
    return { id: newId(), filename: name, mimeType: contentType, size: bytes.length, body }
  }
  return {
    store,
    add: (
      where: Place,
      author: string,
      daysAgo: number,
      file: SampleFile,
      fileId?: string,
      title?: string,
    ): FileRow => addFile(before(core, daysAgo), { ...store(file), ...where, fileId, title, author: email(author) }),
    // Gives back a `Place`, so calls can be nested to make a folder within a folder. Folders get
    // the present time, as no day is passed.
    addFolder: ({ spaceId, place }: Place, name: string): Place => ({
      spaceId,
      place: addFolder(core, spaceId, place, name).id,
    }),
    /** `everybody`: what the company's employees may do there. */
    addRoom(
      company: string,
      kind: string,
      name: string,
      owner: string,
      roles: Record<string, Role> = {},
      everybody?: Role,
    ): Place {
      const { id } = addSpace(core, { kind, name, company, author: email(owner) })
      for (const [person, role] of Object.entries(roles)) {
        setGrant(core, id, email(owner), { principalType: 'user', principal: email(person), role })
      }
      if (everybody) setGrant(core, id, email(owner), { principalType: 'group', principal: company, role: everybody })
      return { spaceId: id, place: id }
    },
  }
}

/** Thousands of files that show the bodies of these few, written at once: one by one they would take a second. */
function fillArchive({ clock, db }: Core, models: FileRow[]) {
  // The SQL below reads these arrays by position: 0 is the model's id, 1 the name, 2 the sort key,
  // 3 the search text, 4 the time. Changing the order here means changing the `->>` numbers there.
  const rows = Array.from({ length: ARCHIVE_SIZE - models.length }, (_, index) => {
    // Index 0 gives 'Bløtkake 1.png', and index 11 starts the next round with 'Bløtkake 2.png'.
    const name = `${CAKES[index % CAKES.length]} ${Math.floor(index / CAKES.length) + 1}.png`
    // Spread from 30 to 929 days back.
    const at = clock.iso(clock.now() - (30 + (index % 900)) * DAY_MS)
    return [models[index % models.length]!.id, name, nameKey(name), searchText(name, name), at]
  })
  const from = `FROM json_each(?) r JOIN drive_files f ON f.id = r.value ->> 0`
  // `r.key` is the index in the array. File and version are both called 'archive-' and that index,
  // which is how they find each other, so both statements must get the same rows. The body is the
  // one of the model's current version; no bytes are written.
  db.run(
    `INSERT INTO drive_versions (id, file_id, number, body, filename, mime_type, byte_size, created_by, created_at)
     SELECT 'archive-' || r.key, 'archive-' || r.key, 1, v.body, r.value ->> 1, v.mime_type, v.byte_size, v.created_by,
       r.value ->> 4 ${from} JOIN drive_versions v ON v.id = f.version_id`,
    JSON.stringify(rows),
  )
  // This goes past `addFile`, so the sort key and search text have to be supplied here.
  db.run(
    `INSERT INTO drive_files (id, space_id, place, title, name_key, search, filename, mime_type, tone, byte_size,
       version_id, version_no, created_by, created_at, updated_at)
     SELECT 'archive-' || r.key, f.space_id, f.place, r.value ->> 1, r.value ->> 2, r.value ->> 3, r.value ->> 1,
       f.mime_type, f.tone, f.byte_size, 'archive-' || r.key, 1, f.created_by, r.value ->> 4, r.value ->> 4 ${from}`,
    JSON.stringify(rows),
  )
}

/** What people did with these documents: comments, access, favourites, links, and who looked at them. */
function writeTraces(core: Core, { email }: Example, budget: FileRow) {
  const { db } = core
  // A negative number of days lies in the future, which the link expiries below make use of.
  const at = (daysAgo: number) => before(core, daysAgo).clock.iso()
  for (const [author, daysAgo, body] of [
    ['Hanne', 11, 'Leia går opp med 900 kr. Skal vi si opp lageret?'],
    ['Ingrid', 11, 'Nei, vi trenger plassen til jul. Jeg snakker med utleieren.'],
    ['Jonas', 9, 'Kan vi få med en ny port i avtalen?'],
  ] as const) {
    const columns = [LEASE, email(author), body, at(daysAgo)]
    db.run('INSERT INTO drive_comments (file_id, author, body, created_at) VALUES (?, ?, ?, ?)', ...columns)
  }

  const grant = (file: string, author: string, person: string, role: Role, daysAgo: number) =>
    setGrant(before(core, daysAgo), file, email(author), { principalType: 'user', principal: email(person), role })
  // Each person gets the next role in `ROLES`, from Marte with the first, 7 days ago, to Hanne
  // with the fourth, 4 days ago. `ROLES` needs at least four entries for this.
  for (const [index, person] of ['Marte', 'Tariq', 'Sofie', 'Hanne'].entries()) {
    grant(LEASE, 'Ingrid', person, ROLES[index]!, 7 - index)
  }
  for (const [index, person] of ['Emil', 'Sofie', 'Hanne', 'Åse'].entries()) {
    grant(DESIGN, 'Jonas', person, ROLES[index]!, 20 - index)
  }
  grant(budget.id, 'Hanne', 'Jonas', 'commenter', 4)
  grant(budget.id, 'Hanne', 'Ingrid', 'reader', 2)

  for (const [person, file] of [
    ['Ingrid', LEASE],
    ['Ingrid', budget.id],
    ['Jonas', HOURS],
    ['Marte', LEASE],
  ] as const) {
    db.run('INSERT INTO drive_favorites (email, file_id) VALUES (?, ?)', email(person), file)
  }

  // Days ago for creation and expiry. The first link ran out 30 days ago, the second has 28 days
  // left and the third 80.
  for (const [file, created, expires] of [[HOURS, 60, 30], [HOURS, 2, -28], [DESIGN, 10, -80]] as const) {
    const times = { created_at: at(created), expires_at: at(expires), revoked_at: null }
    addLink(core, { id: newId(), file_id: file, version_id: null, ...times })
  }

  const readers = ['Ingrid', 'Jonas', 'Marte', 'Hanne', 'Åse']
  // Oldest day first. Odd days go to the lease and even ones to the opening hours; days 6, 3 and 0
  // are downloads, the others plain views.
  for (let day = 7; day >= 0; day--) {
    const reader = email(readers[day % readers.length]!)
    note(before(core, day), day % 2 ? LEASE : HOURS, reader, day % 3 ? 'file.content' : 'file.download')
  }
}

function shareInConversations(core: Core, { email, say }: Example) {
  for (const [author, title, file, body] of [
    ['Ingrid', 'Kunngjøringer', HOURS, 'Åpningstidene i sommer er klare.'],
    ['Jonas', 'Levering til bakeriet', HOURS, 'Slik har vi åpent i sommer.'],
    ['Ingrid', 'Drift', PLAN, 'Planen for det nye bakeriet. Si fra om noe mangler.'],
    ['Åse', 'Drift', HOURS, 'Heng gjerne opp denne i døra.'],
    ['Ingrid', 'Drift', LEASE, 'Her er den nye leieavtalen.'],
  ] as const) {
    const attachments = [cardOf(findFile(core, file))]
    // The token is made of title and file, so a pair must not come twice in this list, or two
    // messages would carry the same one.
    say(title, email(author), { body, attachments, clientToken: `example-${title}-${file}` })
  }
}

/** The same workspace some days ago, for what was written then. */
function before(core: Core, days: number): Core {
  // Only the clock is replaced: database and bodies are those of the real core, so writes land in
  // the same workspace. The time stands still at `then`, and `iso` still formats any other time it
  // is given.
  const then = core.clock.now() - days * DAY_MS
  return { ...core, clock: { ...core.clock, now: () => then, iso: (at = then) => core.clock.iso(at) } }
}
