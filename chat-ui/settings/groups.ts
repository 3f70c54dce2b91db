import type { SettingsSection } from '../../chat-core/shell/settingsLink.ts'
import type { Host } from '../host.tsx'
import type { IconName } from '../icons/index.ts'

export type SectionEntry = {
  id: SettingsSection
  label: string
  hint: string
  icon: IconName
  /** What the machine must offer; without it there would be nothing to choose. */
  needs?: keyof Host
}
export type SectionGroup = { title: string; sections: readonly SectionEntry[] }

/** Everything that can be set, in the order of the list. */
const settingsGroups: readonly SectionGroup[] = [
  {
    title: 'Konto',
    sections: [
      { id: 'profil', label: 'Profil', hint: 'Visittkortet kollegene ser', icon: 'person' },
      { id: 'kontoer', label: 'Kontoer og selskap', hint: 'Innloggingene dine, og hvor du hører til', icon: 'company' },
    ],
  },
  {
    title: 'App',
    sections: [
      { id: 'varsler', label: 'Varsler og lyd', hint: 'Gjelder alle samtaler', icon: 'unmute' },
      {
        id: 'utseende', label: 'Utseende', hint: 'Lyst eller mørkt, på denne enheten', icon: 'appearance',
        needs: 'appearance',
      },
      { id: 'skriving', label: 'Chat og skriving', hint: 'Enter, rettskriving, språk og lenker', icon: 'compose' },
      { id: 'nuvra', label: 'Nuvra', hint: 'Standard for nye samtaler', icon: 'nuvra' },
      { id: 'hurtigtaster', label: 'Hurtigtaster', hint: 'Tastene appen lytter etter', icon: 'code' },
    ],
  },
  {
    title: 'Personvern og sikkerhet',
    sections: [
      { id: 'sikkerhet', label: 'Sikkerhet og enheter', hint: 'Nøklene dine og enhetene som bærer dem', icon: 'lock' },
      {
        id: 'personvern', label: 'Personvern', hint: 'Hva som forlater appen uten at du ber om det', icon: 'screenshot',
        needs: 'shellSettings',
      },
    ],
  },
  {
    title: 'Denne enheten',
    sections: [
      { id: 'lagring', label: 'Data og lagring', hint: 'Det appen lagrer på denne enheten', icon: 'folder' },
      { id: 'om', label: 'Om Zelto Chat', hint: 'Versjon, bygg og oppdateringer', icon: 'info', needs: 'buildInfo' },
    ],
  },
]

/** The groups as this machine can serve them. */
export function groupedSections(host: Host): SectionGroup[] {
  return settingsGroups
    .map(({ title, sections }) => ({ title, sections: sections.filter(({ needs }) => !needs || host[needs]) }))
    .filter(({ sections }) => sections.length > 0)
}
