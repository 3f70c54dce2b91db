import { beforeEach, expect, test } from 'vitest'
import { createTransport } from '../../../workspace-server/testing/transport.ts'
import { INGRID } from '../../chat/testing/client.ts'
import { withWorkspace } from '../../chat/testing/office.ts'
import { createArtifactLibrary, type ArtifactLibrary } from './library.ts'

const office = withWorkspace()
let library: ArtifactLibrary
let calls: string[]
/** Runs before the next save of a version goes out, as somebody else's change would. */
let beforeSave: (() => Promise<unknown>) | null
beforeEach(() => {
  calls = []
  beforeSave = null
  const transport = createTransport(office.workspace, INGRID)
  library = createArtifactLibrary({
    company: 'solbakken',
    sleep: async () => {},
    async request(path, init) {
      calls.push(`${init.method} ${path}`)
      const others = beforeSave
      if (others && /versions/.test(path) && init.method === 'POST') {
        beforeSave = null
        await others()
      }
      return transport(path, init)
    },
  })
})

const plan = {
  title: 'Flytting',
  format: 'plan',
  tasks: [{ id: 'pakk', title: 'Pakke' }, { id: 'kjor', title: 'Kjøre' }],
}
let pages = 0
async function create(document: object): Promise<{ id: string; revision: number }> {
  const { file } = await library.save({ document, idempotency_key: `nokkel-${++pages}` })
  return { id: file!.file_id, revision: file!.revision }
}
const documentOf = async (id: string) => (await library.read(id)).document!
const revisionOf = async (id: string) => (await library.read(id)).file.revision

test('a plan is shared: each agent gets a step of its own, reports, and gives it back', async () => {
  const { id: file_id } = await create(plan)
  calls = []
  expect(await library.claim({ file_id, agent: 'a1' })).toMatchObject({ claimed: true, step: 'pakk', title: 'Pakke' })
  expect(calls).toHaveLength(10)
  expect(await library.progress({ file_id, step: 'pakk', agent: 'a1', status: 'done' }))
    .toMatchObject({ status: 'done', lease: 'free', board: { done: 1 } })
  expect(await library.claim({ file_id, agent: 'a2', lease_minutes: '30' })).toMatchObject({ step: 'kjor' })
  await expect(library.claim({ file_id, agent: 'a3' }))
    .rejects.toMatchObject({ message: 'Ingen ledige steg på denne siden.', code: 'none_free' })
  await expect(library.claim({ file_id, agent: 'a3', step: 'kjor' })).rejects.toMatchObject({ code: 'held' })
  expect(await library.release({ file_id, step: 'kjor', agent: 'a2' })).toMatchObject({ released: 'kjor', board: { free: 1 } })
  expect(await library.claim({ file_id, agent: 'a3' })).toMatchObject({ step: 'kjor' })
})

test('many agents at once get different steps, and none is turned away', async () => {
  const tasks = Array.from({ length: 30 }, (_, index) => ({ id: `s${index}`, title: `Steg ${index}` }))
  const { id: file_id } = await create({ ...plan, tasks })
  const claims = await Promise.all(tasks.map((_, index) => library.claim({ file_id, agent: `a${index}` })))
  expect(new Set(claims.map(({ step }) => step)).size).toBe(30)
  expect((await documentOf(file_id)).activity).toHaveLength(30)
})

const sections = [
  { id: 'mal', type: 'overview', title: 'Mål', text: 'Ett' },
  { id: 'valg', type: 'design', title: 'Valg', text: 'To' },
]
const set = (id: string, text: string, expected_hash?: string) => [{ id, text, expected_hash }]

test('writers of different sections both get their way; of the same one, the second is told', async () => {
  const { id: file_id, revision } = await create({ title: 'Delt', format: 'markdown', content: 'x', sections })
  beforeSave = () => library.patch({ file_id, expected_revision: revision, section_operations: set('mal', 'A') })
  expect(await library.patch({ file_id, expected_revision: revision, section_operations: set('valg', 'B') }))
    .toMatchObject({ merged: 1, changed: [{ id: 'valg', op: 'set' }], manifest: { revision: revision + 2 } })
  const written = await documentOf(file_id)
  expect(written.sections!.map(({ text }) => text)).toEqual(['A', 'B'])

  const patch = { file_id, expected_revision: revision + 2 }
  beforeSave = () => library.patch({ ...patch, section_operations: set('mal', 'C') })
  await expect(library.patch({ ...patch, section_operations: set('mal', 'D') }))
    .rejects.toMatchObject({ code: 'section_moved', section: 'mal' })

  const now = revision + 3
  await expect(library.patch({ ...patch, section_operations: set('valg', 'E') })).rejects.toThrow(
    `Siden står på revisjon ${now}, ikke ${revision + 2}. Les manifestet på nytt før du skriver — `
    + 'eller oppgi expected_hash for delen du skriver, så flettes skrivet inn.',
  )
  const [, { hash }] = written.sections as [unknown, { hash: string }]
  expect(await library.patch({ ...patch, section_operations: set('valg', 'E', hash) })).toMatchObject({ rebased_from: revision + 2 })
  await expect(library.patch({ file_id, section_operations: set('valg', 'F') }))
    .rejects.toThrow(`Siden står på revisjon ${now + 1}. Les`)
  await library.patch({ file_id, expected_revision: now + 1, section_operations: [{ id: 'mal', op: 'remove' }] })
  expect((await documentOf(file_id)).sections).toHaveLength(1)
})

test('a status batch and a plan that never rests end with what to do', async () => {
  const { id: file_id, revision } = await create(plan)
  const done = { file_id, revision, updates: [{ id: 'pakk', status: 'done' }] }
  beforeSave = () => library.claim({ file_id, agent: 'a1', step: 'pakk' })
  await expect(library.setStatus(done)).rejects.toMatchObject({ code: 'step_moved', step: 'pakk' })
  await expect(library.setStatus(done)).rejects.toThrow('Les siste versjon før du endrer status.')
  expect(await library.setStatus({ ...done, revision: revision + 1 }))
    .toMatchObject({ changed: [{ id: 'pakk', from: 'doing', to: 'done' }], tasks: { total: 2, done: 1 } })

  office.workspace.faults.add({ method: 'POST', path: `/files/${file_id}/versions`, status: 409, times: 4 })
  await expect(library.claim({ file_id, agent: 'a1' })).rejects.toMatchObject({ code: 'busy', status: 409 })
})

test('a whole page is saved only with what stood there, and a task has one page', async () => {
  const lines = Array.from({ length: 20 }, (_, index) => `Linje ${index}`)
  const text = (count: number) => ({ title: 'Notat', format: 'markdown', task_key: 'ZEL-12', content: lines.slice(0, count).join('\n') })
  const { id: file_id, revision } = await create(text(20))
  const short = { file_id, revision, document: text(8) }
  await expect(library.save(short)).rejects.toThrow('Lagringen ville fjernet innhold: 12 av 20 innholdslinjer forsvinner.')
  const { file } = await library.save({ ...short, document: { ...text(8), title: 'Kort notat' }, allow_loss: true })
  expect(file).toMatchObject({ title: 'Kort notat' })
  await expect(library.save(short)).rejects.toMatchObject({ status: 409 })
  await expect(create(text(20))).rejects.toThrow(`ZEL-12 har allerede en side: «Kort notat» (file_id ${file_id}).`)
  await expect(library.save({ document: plan, idempotency_key: 'kort' })).rejects.toThrow('idempotency_key')

  const { versions = [] } = await library.versions(file_id)
  const first = versions.at(-1)!.version_id
  const restored = await library.restore({ file_id, revision: file!.revision, version_id: first })
  expect(restored).toMatchObject({ restored_from: first, document: { title: 'Notat' } })
  expect((await documentOf(file_id)).content).toContain('Linje 19')
})

test('agents who begin on one task at the same time make one page, and a repeated call gets it', async () => {
  const document = { ...plan, task_key: 'ZEL-77' }
  const keys = ['agent-01', 'agent-02', 'agent-01', 'agent-03']
  const saves = await Promise.allSettled(keys.map(idempotency_key => library.save({ document, idempotency_key })))
  const made = saves.map(save => (save.status === 'fulfilled' ? save.value.file!.file_id : String(save.reason)))
  const refused = expect.stringContaining(`ZEL-77 har allerede en side: «Flytting» (file_id ${made[0]}).`)
  expect(made).toEqual([made[0], refused, made[0], refused])
  expect((await library.search({ q: 'flytting' })).items).toHaveLength(1)
})

test('a page that a person has renamed keeps its name whatever agents do on it', async () => {
  const { id: file_id } = await create(plan)
  const transport = createTransport(office.workspace, INGRID)
  const rename = async (title: string) => transport(`/api/drive/files/${file_id}`, {
    method: 'PATCH',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ revision: await revisionOf(file_id), title }),
  })
  const updates = [{ id: 'kjor', status: 'done' }]
  const changes = [
    () => library.claim({ file_id, agent: 'a1' }),
    () => library.progress({ file_id, agent: 'a1', step: 'pakk', note: 'Halvveis' }),
    async () => library.setStatus({ file_id, updates, revision: await revisionOf(file_id) }),
    async () => library.patch({ file_id, expected_revision: await revisionOf(file_id), section_operations: [{ id: 'mal', title: 'Mål', text: 'A' }] }),
  ]
  for (const [index, change] of changes.entries()) {
    const title = `Flytting ${index}`
    await rename(title)
    await change()
    const { file, document } = await library.read(file_id)
    const { items: [found] } = await library.search({ q: title, summaries: 1 })
    expect([file.title, document!.title, found!.document!.title]).toEqual([title, title, title])
  }
})

test('a full feed takes new changes and lets go of the oldest', async () => {
  const { id: file_id } = await create({ title: 'Feed', format: 'markdown', content: 'x' })
  const record = async (number: number, more = {}) =>
    library.recordChange({
      file_id,
      revision: await revisionOf(file_id),
      change: { id: `r#${number}`, title: 'PR', at: new Date(Date.UTC(2026, 0, 1, 0, number)).toISOString() },
      ...more,
    })
  for (let number = 1; number <= 50; number++) await record(number)
  expect(await record(51, { doc_sync: 'ai', documented: {} }))
    .toMatchObject({ change: { id: 'r#51', doc: 'updated' }, changes: { total: 50, mode: 'ai' } })
  const { changes = [] } = await documentOf(file_id)
  expect([changes[0]!.id, changes.at(-1)!.id]).toEqual(['r#51', 'r#2'])
  await expect(record(0)).rejects.toThrow('changes: «r#0» finnes ikke på siden.')
  await record(51, { doc_sync: null })
  expect((await documentOf(file_id)).doc_sync).toBeUndefined()
})

test('a page is archived where its module is, and comes back', async () => {
  const plan = { file_id: 'artifact-plan' }
  const archived = await library.archive({ ...plan, reason: 'done', note: 'Åpnet', tags: ['Molde'] })
  expect(archived).toMatchObject({ moved: true, path: ['Butikker', 'Arkiv'], archive: { reason: 'done' } })
  expect(archived.tags).toContain('molde')
  const { space, path, document } = await library.read('artifact-plan')
  expect([space.name, path, document!.status]).toEqual(['Felles', ['Butikker', 'Arkiv'], 'archived'])
  expect(await library.unarchive(plan)).toMatchObject({ moved: true, path: ['Butikker'] })
  expect(await documentOf('artifact-plan')).toMatchObject({ status: 'active' })

  const { id: file_id } = await create({ title: 'I roten', format: 'markdown', content: 'x' })
  await expect(library.archive({ file_id, reason: 'done' })).rejects.toThrow('Siden ligger i Artifacts-roten.')
  await expect(library.archive({ file_id, reason: 'gammel' })).rejects.toThrow('reason må være én av')
})
