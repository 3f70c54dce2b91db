/** Colours, sizes and fonts: the one place that decides them. Style sheets read the same values as variables. */

export const palette = {
  ink: '#152022',
  paper: '#fcfcf8',
  stone: '#eceee4',
  brand: '#ff9220',
  onBrand: '#152022',
  lavender: '#d1cbfb',
  sage: '#c6d5ba',
  blush: '#fbe6dc',
  muted: '#5d6668',
  line: '#e3e5da',
  mutedDark: '#a2adab',
  faintDark: '#7e8a8b',
  lineDark: '#2b3538',
}

/**
 * The keys are also the names of CSS variables: themeVariables turns panel into --panel, the first
 * senderInk into --senderInk-0 and the pdf tone into --fileTone-pdf. Renaming a key therefore
 * breaks the style sheets that use it. Values may nest one level deep and no further.
 */
const lightColours = {
  bg: palette.paper,
  panel: '#ffffff',
  panel2: palette.stone,
  panelHover: '#f4f5ee',
  panelAlt: 'rgba(21, 32, 34, 0.03)',
  line: palette.line,
  lineSoft: palette.stone,
  txt: palette.ink,
  mut: palette.muted,
  mut2: '#647071',
  faint: palette.faintDark,
  brand: palette.brand,
  accSoft: 'rgba(255, 146, 32, 0.14)',
  accText: '#9e5523',
  onAccent: palette.onBrand,
  btnPrimary: palette.ink,
  onPrimary: palette.paper,
  inverse: palette.ink,
  onInverse: palette.paper,
  onInverseMuted: 'rgba(252, 252, 248, 0.72)',
  ok: '#5a9459',
  bad: '#cc3d3d',
  link: '#3176b4',
  shadow: 'rgba(21, 32, 34, 0.10)',
  chartInk: '#c67f36',
  chartInkHi: '#9e5523',
  chartRamp: ['#f0c79c', '#e0a56a', '#c67f36', '#9e5523'],
  chatBg: '#f3f3ea',
  chatBlobA: 'rgba(209, 203, 251, 0.062)',
  chatBlobB: 'rgba(198, 213, 186, 0.062)',
  inBubble: '#ffffff',
  outBubble: '#ffe6cc',
  senderInk: ['#9e5523', '#2f6d4f', '#3176b4', '#7c4a86', '#a8493f', '#4a6572'],
  avatarTint: ['#f7ddc8', '#c6d5ba', '#cfdff0', '#d1cbfb', '#fbe6dc', '#dde3e4'],
  fileTone: {
    pdf: '#c8503a', sheet: '#3f8a4f', doc: '#5b55b8', slides: '#c47a1e', image: '#3b6fb6', video: '#8a4fa8',
    audio: '#2f8f8a', archive: '#6e6a5e', code: '#4a5a6a', text: '#5d6668', other: '#7e8a8b',
  },
  onFileTone: '#ffffff',
}

/**
 * The type makes a missing or extra key an error, but arrays are plain string[] to it. Keep their
 * lengths equal to the light ones by hand, four for chartRamp and six for senderInk and
 * avatarTint, or an index that works in one scheme finds nothing in the other.
 */
const darkColours: typeof lightColours = {
  bg: '#111819',
  panel: palette.ink,
  panel2: '#1c282a',
  panelHover: '#22313a',
  panelAlt: 'rgba(252, 252, 248, 0.04)',
  line: palette.lineDark,
  lineSoft: '#1c282a',
  txt: palette.paper,
  mut: palette.mutedDark,
  mut2: '#8f9b9c',
  faint: palette.faintDark,
  brand: palette.brand,
  accSoft: 'rgba(255, 146, 32, 0.14)',
  accText: '#ffab4d',
  onAccent: palette.onBrand,
  btnPrimary: palette.paper,
  onPrimary: palette.ink,
  inverse: '#0b1112',
  onInverse: palette.paper,
  onInverseMuted: 'rgba(252, 252, 248, 0.72)',
  ok: '#5a9459',
  bad: '#e0695c',
  link: '#7fb0e0',
  shadow: 'rgba(0, 0, 0, 0.4)',
  chartInk: '#c17a2c',
  chartInkHi: '#ff9220',
  chartRamp: ['#8a5620', '#b06e26', '#d98d33', '#ffb463'],
  chatBg: '#0d1415',
  chatBlobA: 'rgba(209, 203, 251, 0.02)',
  chatBlobB: 'rgba(198, 213, 186, 0.018)',
  inBubble: '#1c282a',
  outBubble: '#3a2a19',
  senderInk: ['#ffab4d', '#7fc6a0', '#7fb0e0', '#c8a3d4', '#e89b91', '#a7bcc2'],
  avatarTint: ['#3a2a1c', '#1f3329', '#1e2e3f', '#2e2338', '#3a2523', '#23303a'],
  fileTone: {
    pdf: '#ee8a75', sheet: '#7dc48b', doc: '#a49ef0', slides: '#f0b25a', image: '#7fa9e6', video: '#c692de',
    audio: '#6cc7c2', archive: '#a8a396', code: '#8fa3b5', text: '#a2adab', other: '#7e8a8b',
  },
  onFileTone: palette.ink,
}

export type Scheme = 'light' | 'dark'
/**
 * Taken from what buildTheme returns, so a new colour or second name joins the type by itself.
 * Readonly covers the top level only, not the arrays or fileTone.
 */
export type Theme = Readonly<ReturnType<typeof buildTheme>>

/**
 * Built once when the module loads. ThemeProvider hands out one of these two objects, so its
 * context value changes only with the scheme.
 */
export const lightTheme: Theme = buildTheme('light', lightColours)
export const darkTheme: Theme = buildTheme('dark', darkColours)

/** Adds the second names under which some screens know a colour. */
function buildTheme(scheme: Scheme, colours: typeof lightColours) {
  // The second names come after the spread, so one that equals a colour's key would replace that
  // colour. Some are easily mistaken: textFaint is mut2 and not faint, and bubbleOut is accSoft
  // and not outBubble.
  return {
    scheme,
    ...colours,
    bgElevated: colours.panel2,
    bgSidebar: colours.bg,
    bgInput: colours.panel,
    border: colours.line,
    text: colours.txt,
    textMuted: colours.mut,
    textFaint: colours.mut2,
    accent: colours.brand,
    /** Text on the accent; accent-coloured text is `accText`. */
    accentText: colours.onAccent,
    bubbleOut: colours.accSoft,
    bubbleOutText: colours.txt,
    bubbleIn: colours.panel2,
    bubbleInText: colours.txt,
    unreadBadge: colours.brand,
    online: colours.ok,
    danger: colours.bad,
    selection: colours.accSoft,
  }
}

/** Pixels, like everything below. */
export const spacing = { xs: 4, sm: 8, md: 12, lg: 16, xl: 24, xxl: 32 } as const
export type Space = keyof typeof spacing

/**
 * A radius larger than the box is scaled down by CSS, so pill gives fully round ends at ordinary
 * heights.
 */
export const radii = { sm: 4, md: 8, lg: 12, xl: 16, brand: 14, bubble: 14, pill: 999 } as const

/**
 * themeVariables writes body as 15px/21px plus the body fonts. The letterSpacing of label is not
 * in its variable, since the CSS font shorthand has no place for it.
 */
export const typeScale = {
  pageTitle: { fontSize: 26, lineHeight: 30 },
  sectionTitle: { fontSize: 17, lineHeight: 22 },
  body: { fontSize: 15, lineHeight: 21 },
  secondary: { fontSize: 13, lineHeight: 18 },
  meta: { fontSize: 12, lineHeight: 16 },
  label: { fontSize: 11, lineHeight: 14, letterSpacing: 0.8 },
} as const
export type TypeStep = keyof typeof typeScale

export const fontStacks = {
  display: '"Zelto Display", Georgia, serif',
  body: 'Inter, "Zelto Emoji", -apple-system, BlinkMacSystemFont, "Segoe UI", Roboto, sans-serif',
  code: 'ui-monospace, SFMono-Regular, Menlo, "Roboto Mono", "Courier New", monospace',
} as const

export type FontWeight = '400' | '500' | '600' | '700'

export function fontForWeight(weight: FontWeight = '400') {
  return { fontFamily: fontStacks.body, fontWeight: weight }
}

/** Page titles, the login headline and large figures. */
export const displayFont = { fontFamily: fontStacks.display, fontWeight: '700', letterSpacing: -0.6 } as const

export const codeFont = { fontFamily: fontStacks.code } as const

/**
 * Picks one of `n` colours for a person. Called with the e-mail in lower case, so that a person has the same
 * tint and name colour everywhere.
 */
export function hashNameToIndex(text: string, n: number): number {
  // For "abc" the hash goes 97, 97 * 31 + 98 = 3105, 3105 * 31 + 99 = 96354, and 96354 % 6 = 0.
  // Empty text stays at 0. The remainder at each step keeps the numbers small enough to be exact.
  // Changing 31, the modulus or n gives people other colours.
  let hash = 0
  for (let i = 0; i < text.length; i++) hash = (hash * 31 + text.charCodeAt(i)) % 1_000_003
  return hash % n
}
