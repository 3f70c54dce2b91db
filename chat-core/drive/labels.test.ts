import { expect, test } from 'vitest'
import { fileKindOf } from '../../common/fileKinds.ts'
import { ZeltoHttpError } from '../api/client.ts'
import { driveErrorText } from '../api/driveErrors.ts'
import type { DriveFile, DriveSpace } from '../api/driveRecords.ts'
import { isArtifactFile } from '../artifacts/files.ts'
import { formatDayLabel } from '../text/dates.ts'
import { driveFileSubtitle, isDriveFileProcessing } from './files.ts'
import { disambiguateSpaceNames, groupSpacesForPicker, spaceKindLabel } from './spaces.ts'

test.each([
  ['text/html; charset=utf-8', 'side', 'code', 'HTML'],
  ['application/x-thing', 'notat.backup1', 'other', 'FIL'],
  ['application/x-thing', 'notat.sql', 'other', 'SQL'],
  ['image/vnd.thing', 'bilde', 'image', 'VND.'],
  ['image/jpeg', 'kake.jpg', 'image', 'JPG'],
  ['constructor', '', 'other', 'FIL'],
  [null, undefined, 'other', 'FIL'],
  ['application/pdf', 'Faktura.exe', 'other', 'EXE'],
  ['text/plain', 'rydd.BAT', 'text', 'BAT'],
  ['application/pdf', 'Faktura.docx', 'pdf', 'PDF'],
])('%s named %s is %s with the badge %s', (type, name, tone, short) => {
  expect(fileKindOf(type, name)).toEqual({ tone, short })
})

const failure = (status: number, body?: unknown) => new ZeltoHttpError(status, 'x', body)

test.each([
  [failure(403, { detail: ' ' }), 'Du har ikke tilgang til dette i Filer.'],
  [failure(403, { detail: 'Rommet er låst.' }), 'Rommet er låst.'],
  [failure(409, { detail: 'x' }), 'Dokumentet er endret av noen andre. Åpne det på nytt og prøv igjen.'],
  [failure(500, { detail: 'stack' }), 'Fikk ikke svar fra Zelto. Prøv igjen.'],
  [failure(400, { detail: 'Navnet er opptatt.', error: 'x' }), 'Navnet er opptatt.'],
  [failure(400, { error: 'Navnet er opptatt.' }), 'Navnet er opptatt.'],
  [failure(400), 'Kunne ikke.'],
  [new TypeError('x is undefined'), 'Kunne ikke.'],
])('%o is told as "%s"', (error, text) => {
  expect(driveErrorText(error, 'Kunne ikke.')).toBe(text)
})

const room = (space_id: string, name: string, more: Partial<DriveSpace> = {}): DriveSpace =>
  ({ space_id, name, kind: 'group', ...more })

test('rooms of one name say whose they are', () => {
  const rooms = [
    room('1', 'Felles', { kind: 'company', company_slug: 'solbakken' }),
    room('2', ' felles '),
    room('3', 'Personlig', { kind: 'personal', permissions: ['write', 'publish'] }),
    room('4', 'PERSONLIG', { kind: 'personal', permissions: ['write'] }),
    room('5', 'Drift'),
  ]
  expect([...disambiguateSpaceNames(rooms).values()])
    .toEqual(['Felles · solbakken', ' felles  · gruppe', 'Personlig · meg', 'PERSONLIG · delt med meg', 'Drift'])
  expect(groupSpacesForPicker(rooms).map(group => [group.label, group.spaces.length]))
    .toEqual([['Min disk', 2], ['Delte disker', 3]])
  expect([rooms[0]!, rooms[1]!, rooms[2]!, room('6', 'X', { kind: 'hvelv' })].map(spaceKindLabel))
    .toEqual(['Firma · eid av solbakken', 'Gruppe', 'Personlig · din egen, uavhengig av firma', 'hvelv'])
})

test('a file in a list', () => {
  const file: DriveFile = {
    file_id: 'a', space_id: 's', filename: 'Leieavtale.pdf', mime_type: 'application/pdf', byte_size: 2048, revision: 1,
    version_no: 3, updated_at: '2026-03-01T10:00:00Z', processing_status: 'INDEXED',
  }
  expect(driveFileSubtitle(file, new Date('2026-03-20T10:00:00Z'))).toBe('PDF-dokument · 2 kB · v3 · 01.03')
  expect([isDriveFileProcessing(file), isDriveFileProcessing({ processing_status: 'queued' })]).toEqual([false, true])
  expect(['A.HTM ', 'a.xhtml', 'a.xhtm', 'html'].map(filename => isArtifactFile({ filename })))
    .toEqual([true, true, false, false])
  expect(isArtifactFile({ filename: 'a.html', status: 'trashed' })).toBe(false)
  const now = new Date(2026, 2, 20, 10)
  expect([new Date(2026, 2, 20, 12), new Date(2026, 2, 19, 9, 5), new Date(2026, 1, 3), new Date(2025, 11, 3)]
    .map(day => formatDayLabel(day.toISOString(), now))).toEqual(['I dag 12:00', 'I går 09:05', '3. feb.', '3. des. 2025'])
})
