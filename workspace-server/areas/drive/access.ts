/** Who may do what in rooms and with files. */
import { Refusal } from '../../core/answers.ts'
import type { Call, Core } from '../../core/core.ts'
import type { Body } from '../../core/request.ts'
import type { FileRow, FolderRow, GrantRow, SpaceRow } from './tables.ts'

export type Right = 'read' | 'comment' | 'write' | 'delete' | 'share' | 'publish'

/** From the least to the most; each may do what those before it may. */
export const ROLES = ['reader', 'commenter', 'contributor', 'manager'] as const
export type Role = (typeof ROLES)[number]

const RIGHTS: Record<Role, readonly Right[]> = {
  reader: ['read'],
  commenter: ['read', 'comment'],
  contributor: ['read', 'comment', 'write'],
  manager: ['read', 'comment', 'write', 'delete', 'share'],
}

/** What one person was given, read once for each call. */
export type Access = {
  me: string
  ofSpace(space: SpaceRow): Right[]
  ofFile(file: FileRow): Right[]
  /** The rooms that the person may read. */
  spaces: string[]
  /** What the person holds on single files, by the file's id. */
  files: ReadonlyMap<string, GrantRow>
}

export function accessOf(me: string, { clock, db }: Core): Access {
  const owned = db.all<{ id: string }>('SELECT id FROM drive_spaces WHERE owner = ?', me).map(({ id }) => id)
  const grants = db.all<GrantRow & { on_file: number }>(
    `SELECT g.*, f.id IS NOT NULL AS on_file FROM drive_grants g LEFT JOIN drive_files f ON f.id = g.target
     WHERE ((g.principal_type = 'user' AND g.principal = ?1)
       OR (g.principal_type = 'group' AND g.principal IN (SELECT company FROM employees WHERE email = ?1)))
       AND (g.expires_at IS NULL OR g.expires_at > ?2)`,
    me,
    clock.iso(),
  )
  const best = new Map<string, GrantRow & { on_file: number }>()
  for (const grant of grants) {
    const known = best.get(grant.target)
    if (!known || rank(grant.role) > rank(known.role)) best.set(grant.target, grant)
  }
  const rightsOn = (id: string) => RIGHTS[best.get(id)?.role as Role] ?? []

  return {
    me,
    spaces: [...new Set([...owned, ...grants.filter(grant => !grant.on_file).map(({ target }) => target)])],
    files: new Map([...best].filter(([, grant]) => grant.on_file)),
    ofSpace(space) {
      if (space.owner === me) return [...RIGHTS.manager, 'publish']
      const rights = rightsOn(space.id)
      // Whose personal room it is shows in who may publish there.
      return rights.includes('share') && space.kind !== 'personal' ? [...rights, 'publish'] : [...rights]
    },
    ofFile(file) {
      if (owned.includes(file.space_id)) return [...RIGHTS.manager]
      const rights = new Set([...rightsOn(file.space_id), ...rightsOn(file.id)])
      if (file.created_by === me && rights.has('write')) rights.add('delete')
      return [...rights]
    },
  }
}

function rank(role: string): number {
  return ROLES.indexOf(role as Role)
}

/** The client shows `detail` to the person. */
export function refusal(status: number, text: string): Refusal {
  return new Refusal(status, text, { detail: text })
}

const FORBIDDEN: Record<Right, string> = {
  read: 'Du har ikke tilgang til dette i Filer.',
  comment: 'Du kan ikke skrive kommentarer her.',
  write: 'Du kan lese her, men ikke endre noe.',
  delete: 'Du kan ikke slette eller gjenopprette dette.',
  share: 'Du kan ikke endre hvem som har tilgang.',
  publish: 'Du kan ikke publisere her.',
}

/** `absent` is the answer about what isn't theirs: some clients read a 404 as "this server has no such thing". */
export function requireRight(rights: Right[], right: Right, absent: 403 | 404 = 404) {
  if (!rights.includes('read')) {
    throw absent === 403 ? refusal(403, FORBIDDEN.read) : refusal(404, 'Dette finnes ikke, eller du har ikke tilgang.')
  }
  if (!rights.includes(right)) throw refusal(403, FORBIDDEN[right])
}

type Found<Row> = { row: Row; access: Access }

/** The room that the path names, for somebody who has this right in it. */
export function spaceOf(c: Call, core: Core, right: Right, absent?: 403): Found<SpaceRow> {
  const access = accessOf(c.var.me, core)
  const row = findSpace(core, c.req.param('space') ?? '')
  requireRight(row ? access.ofSpace(row) : [], right, absent)
  return { row: row!, access }
}

export function folderOf(c: Call, core: Core, right: Right, absent?: 403): Found<FolderRow> {
  const access = accessOf(c.var.me, core)
  const row = core.db.get<FolderRow>('SELECT * FROM drive_folders WHERE id = ?', c.req.param('folder'))
  requireRight(row ? access.ofSpace(findSpace(core, row.space_id)!) : [], right, absent)
  return { row: row!, access }
}

export function fileOf(c: Call, core: Core, right: Right, absent?: 403): Found<FileRow> {
  const access = accessOf(c.var.me, core)
  const row = core.db.get<FileRow>('SELECT * FROM drive_files WHERE id = ?', c.req.param('file'))
  requireRight(row ? access.ofFile(row) : [], right, absent)
  return { row: row!, access }
}

function findSpace({ db }: Core, id: string): SpaceRow | undefined {
  return db.get<SpaceRow>('SELECT * FROM drive_spaces WHERE id = ?', id)
}

/** Whoever changes something says which state of it they have seen. */
export function requireRevision(row: { revision: number }, body: Body) {
  if (Number(body.revision) !== row.revision) throw refusal(409, 'Dette er endret av noen andre.')
}

export function requireLive(row: { trashed_with: string }) {
  if (row.trashed_with) throw refusal(400, 'Dette ligger i papirkurven. Gjenopprett det først.')
}

/** Where something is to be put: a folder of this room, or its root. */
export function placeIn({ db }: Core, spaceId: string, folderId: string | null | undefined): string {
  if (!folderId) return spaceId
  const folder = db.get<FolderRow>('SELECT * FROM drive_folders WHERE id = ? AND space_id = ?', folderId, spaceId)
  if (!folder) throw refusal(400, 'Mappen finnes ikke i dette rommet.')
  requireLive(folder)
  requireUnlocked(folder)
  return folder.id
}

/** What lies in an end-to-end encrypted folder can't be read or written here. */
export function requireUnlocked(folder: FolderRow) {
  if (folder.encryption) throw refusal(403, 'Mappen er låst.')
}
