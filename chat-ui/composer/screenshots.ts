/** Pictures of the screen: what can be taken, and what is said when it doesn't work. */
import type { ScreenshotMode, ScreenshotResult } from '../../common/records.ts'

export const screenshotModes: readonly { mode: ScreenshotMode; label: string; keys?: string; about?: string }[] = [
  { mode: 'selection', label: 'Velg område', keys: '⌘⇧2', about: 'Dra en ramme rundt det du vil ha med' },
  { mode: 'window', label: 'Velg vindu' },
  { mode: 'screen', label: 'Hele hovedskjermen' },
  {
    mode: 'timed',
    label: 'Hele skjermen om 5 sekunder',
    about: 'Zelto blir stående, så du får ordnet vinduene først',
  },
  {
    mode: 'clipboard',
    label: 'Bare til utklippstavlen',
    keys: '⌃⌘⇧2',
    about: 'Legges ikke i samtalen — ⌘V limer bildet inn der du jobber',
  },
]

export type ScreenshotProblem = Extract<ScreenshotResult, { ok: false }>['reason']

/** Nothing is said to somebody who cancelled. */
export const screenshotErrorText: Readonly<Record<ScreenshotProblem, string | null>> = {
  cancelled: null,
  permission:
    'Zelto har ikke tilgang til å ta skjermbilde. Åpne Systeminnstillinger → Personvern og sikkerhet → Skjermopptak, '
    + 'slå på Zelto, og start Zelto på nytt.',
  unsupported: 'Skjermbilde fra appen virker bare på Mac.',
  failed: 'Skjermbildet ble ikke tatt. Prøv en gang til.',
}

export const copiedNote = 'Skjermbildet er kopiert – ikke sendt. ⌘V limer det inn.'
export const clipboardNote =
  'Bildet er også kopiert, så ⌘V limer det inn andre steder — det du hadde kopiert, er byttet ut.'
