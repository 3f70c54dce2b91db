/** How rooms, and people's roles in them, are named and grouped. */
import type { DriveFile, DriveRole, DriveSpace, FileRight, SpaceKind, SpaceRight } from '../api/driveRecords.ts'

export const spaceKindNames: Readonly<Record<SpaceKind, string>> = {
  personal: 'Personlig',
  work: 'Mine arbeidsfiler',
  company: 'Firma',
  group: 'Gruppe',
  dataroom: 'Datarom',
}

export type NewSpaceKind = Exclude<SpaceKind, 'dataroom'>

/** What a new room can be; the first is the usual one. */
export const newRoomKinds = (['personal', 'work', 'company', 'group'] as const satisfies readonly NewSpaceKind[])
  .map(key => ({ key, label: spaceKindNames[key] }))

export const roomKindHints: Readonly<Record<NewSpaceKind, string>> = {
  personal: 'Ditt eget rom. Det følger deg, og firmaet eier det ikke.',
  work: 'Ditt arbeidsområde, men firmaet eier innholdet.',
  company: 'Firmaet eier rommet. Tilgang følger medlemmene du gir det til.',
  group: 'Et rom for en gruppe. Medlemskapet i gruppen styrer tilgangen.',
}

const roleLabels: Readonly<Record<DriveRole, string>> = {
  reader: 'Leser',
  commenter: 'Kommentator',
  contributor: 'Bidragsyter',
  manager: 'Forvalter',
}

/** The roles that can be given; the first is the usual one. */
export const driveRoleOptions = (['reader', 'commenter', 'contributor', 'manager'] as const satisfies readonly DriveRole[])
  .map(key => ({ key, label: roleLabels[key] }))

export const driveRoleLabel = (role: string) => nameIn(roleLabels, role)

/** What kind of room this is, and whose. */
export function spaceKindLabel({ kind, company_slug: company }: DriveSpace): string {
  const name = nameIn(spaceKindNames, kind)
  if (kind === 'personal') return `${name} · din egen, uavhengig av firma`
  return company ? `${name} · eid av ${company}` : name
}

/** What the person may do in a room, or with a file. */
export function hasPermission(space: DriveSpace, right: SpaceRight): boolean
export function hasPermission(file: DriveFile, right: FileRight): boolean
export function hasPermission({ permissions }: DriveSpace | DriveFile, right: SpaceRight | FileRight): boolean {
  return Array.isArray(permissions) && (permissions as string[]).includes(right)
}

export const isOwnPersonalSpace = (space: DriveSpace) =>
  space.kind === 'personal' && hasPermission(space, 'write') && hasPermission(space, 'publish')

/** The rooms as a picker shows them; a group without rooms is left out. */
export function groupSpacesForPicker(spaces: readonly DriveSpace[]) {
  const isPersonal = ({ kind }: DriveSpace) => kind === 'personal'
  return [
    { key: 'personal', label: 'Min disk', spaces: spaces.filter(isPersonal) },
    { key: 'shared', label: 'Delte disker', spaces: spaces.filter(space => !isPersonal(space)) },
  ].filter(group => group.spaces.length > 0)
}

/** The name of each room by its id. Rooms that have their name in common also say whose they are. */
export function disambiguateSpaceNames(spaces: readonly DriveSpace[]): Map<string, string> {
  const counts = new Map<string, number>()
  const fold = ({ name }: DriveSpace) => (name ?? '').trim().toLocaleLowerCase('nb')
  for (const space of spaces) counts.set(fold(space), (counts.get(fold(space)) ?? 0) + 1)
  return new Map(spaces.map(space =>
    [space.space_id, counts.get(fold(space))! > 1 ? `${space.name} · ${spaceOwnerWord(space)}` : space.name]))
}

const ownerWords: Readonly<Record<string, string>> = {
  company: 'firma', group: 'gruppe', dataroom: 'datarom', work: 'arbeid',
}

function spaceOwnerWord(space: DriveSpace): string {
  if (space.kind === 'personal') return isOwnPersonalSpace(space) ? 'meg' : 'delt med meg'
  return space.company_slug || nameIn(ownerWords, space.kind)
}

const nameIn = (names: Readonly<Record<string, string>>, key: string) => (Object.hasOwn(names, key) ? names[key]! : key)
