/** The sections of the settings, as links and the app name them. */
export const settingsSections = [
  'profil', 'kontoer', 'varsler', 'utseende', 'skriving', 'nuvra', 'personvern', 'lagring', 'hurtigtaster',
  'sikkerhet', 'om',
] as const
export type SettingsSection = (typeof settingsSections)[number]

/** Reads a link into the settings; null for any other. Without a section it means the list of all. */
export function parseSettingsLink(link: unknown): { section?: SettingsSection } | null {
  const match = /(?:^|[/:])innstillinger(?:\/([a-zæøå-]+))?(?:[/?#]|$)/i.exec(String(link ?? '').trim())
  if (!match) return null
  const word = match[1]?.toLowerCase()
  const section = settingsSections.find(known => known === word)
  return section ? { section } : {}
}
