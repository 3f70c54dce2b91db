/** Light, dark or as the system: one choice that the window, the system's own parts and the pages all follow. */
import type { Appearance } from '../../common/records.ts'
import type { MenuEntry, Platform } from '../platform.ts'

export const APPEARANCES = ['system', 'light', 'dark'] as const satisfies readonly Appearance[]

const LABELS: Record<Appearance, string> = { system: 'Følg systemet', light: 'Lys', dark: 'Mørk' }

export function normalizeAppearance(value: unknown): Appearance {
  return APPEARANCES.find(known => known === value) ?? 'system'
}

/** The chat window's own colour, which shows wherever its page has not painted yet: the page's background. */
export function windowBackground(dark: boolean): string {
  return dark ? '#111819' : '#fcfcf8'
}

/** The pages see the choice as the system's colour scheme, so nobody has to tell them. */
export function applyAppearance(theme: Platform['nativeTheme'], value: unknown): Appearance {
  const appearance = normalizeAppearance(value)
  theme.themeSource = appearance
  return appearance
}

export function appearanceMenu(current: unknown, onSelect: (appearance: Appearance) => void): MenuEntry {
  return {
    id: 'appearance',
    label: 'Utseende',
    submenu: APPEARANCES.map(appearance => ({
      id: `appearance-${appearance}`,
      label: LABELS[appearance],
      type: 'radio',
      checked: appearance === normalizeAppearance(current),
      click: () => onSelect(appearance),
    })),
  }
}
