/** Every keyboard shortcut of the app: one table for the listeners and for the help. */

export type KeyCombo = {
  /** As key events name it; a letter in either case; `digit` is any of 1 to 9. */
  key: string
  /** Command on a Mac, Control elsewhere. */
  mod?: boolean
  /** Control itself, on a Mac too. */
  ctrl?: boolean
  /**
   * Left out, it must not be held, unlike Shift, which is then ignored.
   */
  alt?: boolean
  /** Left out: Shift makes no difference. */
  shift?: boolean
  /** Where the focus may be; anywhere when left out. `composer` is an empty field of several lines. */
  field?: 'none' | 'emptyOrNone' | 'composer'
  /** With any modifiers. */
  loose?: boolean
}

/**
 * A key press is looked up in the chat table alone, so `drive` turns up in the help but never in a
 * `PressedShortcut`.
 */
type Owner = 'list' | 'menu' | 'thread' | 'composer' | 'drive'
type Shortcut = {
  id: string
  label: string
  group: (typeof groups)[number]
  /** Who acts on it. The desktop's menu has its own accelerators; the composer and Files read their own keys. */
  owner: Owner
  /**
   * One fitting combination is enough. The help shows them all, in this order.
   */
  combos: readonly KeyCombo[]
}

/**
 * The order here is the order of the help. `Shortcut` takes its group type from this list, so an
 * unknown group doesn't compile.
 */
const groups = ['Navigasjon', 'Samtale', 'Skriving', 'Filer', 'App'] as const

/**
 * The first fitting entry wins, so a new combination that overlaps an earlier one is never
 * reached. `as const` keeps the ids literal for `ShortcutId`, while `satisfies` still checks the
 * shape.
 */
const chatShortcuts = [
  {
    id: 'previous-conversation', label: 'Forrige samtale', group: 'Navigasjon', owner: 'list',
    combos: [{ key: 'ArrowUp', alt: true }, { key: 'ArrowUp', mod: true, field: 'emptyOrNone' }],
  },
  {
    id: 'next-conversation', label: 'Neste samtale', group: 'Navigasjon', owner: 'list',
    combos: [{ key: 'ArrowDown', alt: true }, { key: 'ArrowDown', mod: true, field: 'emptyOrNone' }],
  },
  {
    id: 'cycle-next', label: 'Bla til neste samtale (rundt)', group: 'Navigasjon', owner: 'list',
    combos: [{ key: 'Tab', ctrl: true, shift: false }],
  },
  {
    id: 'cycle-previous', label: 'Bla til forrige samtale (rundt)', group: 'Navigasjon', owner: 'list',
    combos: [{ key: 'Tab', ctrl: true, shift: true }],
  },
  {
    id: 'open-nth', label: 'Åpne samtale nummer 1–9 i listen', group: 'Navigasjon', owner: 'list',
    combos: [{ key: 'digit', mod: true, shift: false }],
  },
  {
    id: 'search', label: 'Søk i samtaler og meldinger', group: 'Navigasjon', owner: 'menu',
    combos: [{ key: 'k', mod: true, shift: false }],
  },
  {
    id: 'new-message', label: 'Ny melding', group: 'Navigasjon', owner: 'menu',
    combos: [{ key: 'n', mod: true, shift: false }],
  },
  {
    id: 'search-thread', label: 'Søk i samtalen', group: 'Samtale', owner: 'thread',
    combos: [{ key: 'f', mod: true, shift: false }],
  },
  {
    id: 'copy-selection', label: 'Kopier valgte meldinger', group: 'Samtale', owner: 'thread',
    combos: [{ key: 'c', mod: true, shift: false }],
  },
  {
    id: 'close-top', label: 'Lukk det som ligger øverst, avbryt svar eller redigering',
    group: 'Samtale', owner: 'thread', combos: [{ key: 'Escape', loose: true }],
  },
  {
    id: 'edit-last', label: 'Rediger din siste melding (tom skrivelinje)', group: 'Skriving', owner: 'thread',
    combos: [{ key: 'ArrowUp', shift: false, field: 'composer' }],
  },
  { id: 'send', label: 'Send', group: 'Skriving', owner: 'composer', combos: [{ key: 'Enter', shift: false }] },
  { id: 'newline', label: 'Ny linje', group: 'Skriving', owner: 'composer', combos: [{ key: 'Enter', shift: true }] },
  {
    id: 'settings', label: 'Innstillinger', group: 'App', owner: 'list',
    combos: [{ key: ',', mod: true, shift: false }],
  },
  {
    id: 'shortcuts-help', label: 'Hurtigtaster', group: 'App', owner: 'list',
    combos: [{ key: '/', mod: true }, { key: '?', field: 'none' }],
  },
] as const satisfies readonly Shortcut[]

/**
 * The prefix keeps these ids apart from those of the chat in the shared help: `move` becomes
 * `drive-move`.
 */
const drive = (id: string, label: string, ...combos: KeyCombo[]): Shortcut =>
  ({ id: `drive-${id}`, label, group: 'Filer', owner: 'drive', combos })

/**
 * Only the help reads these. `shortcutFromEvent` doesn't search them, so the plain `Enter` of
 * renaming can't compete with the one that sends.
 */
const driveShortcuts = [
  drive('move', 'Flytt markeringen', { key: 'ArrowUp' }, { key: 'ArrowDown' }),
  drive('extend', 'Utvid markeringen', { key: 'ArrowDown', shift: true }),
  drive('select-all', 'Velg alle filer i mappen', { key: 'a', mod: true }),
  drive('open', 'Åpne dokumentet', { key: 'ArrowDown', mod: true }),
  drive('preview', 'Forhåndsvis, og lukk forhåndsvisningen', { key: ' ' }),
  drive('rename', 'Gi nytt navn', { key: 'Enter' }),
  drive('trash', 'Legg i papirkurv', { key: 'Backspace', mod: true }),
  drive('new-folder', 'Ny mappe', { key: 'n', mod: true, shift: true }),
  drive('upload', 'Last opp fil', { key: 'u', mod: true, shift: true }),
  drive('clear', 'Fjern markeringen, avbryt nytt navn', { key: 'Escape', loose: true }),
]

/**
 * Follows from the table: adding an entry widens the type, and removing one makes the compiler
 * point at code that still names it.
 */
export type ShortcutId = (typeof chatShortcuts)[number]['id']
/** `n`: the digit that was pressed. */
export type PressedShortcut = { id: ShortcutId; owner: Owner; n?: number }

type KeyPress = Pick<KeyboardEvent, 'key' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey' | 'target'>

/** The shortcut that a key press means; each listener acts on those of its own owner. */
export function shortcutFromEvent(event: KeyPress): PressedShortcut | null {
  // Says what the keys mean, not whether anyone should act: `Enter` without modifiers gives `send`
  // wherever the focus is, and the caller has to compare the owner.
  const found = chatShortcuts.find(({ combos }) => combos.some(combo => matches(combo, event)))
  if (!found) return null
  const { id, owner } = found
  // The match has let only `1` to `9` through, so the conversion can't fail: `7` gives 7.
  return id === 'open-nth' ? { id, owner, n: Number(event.key) } : { id, owner }
}

function matches(combo: KeyCombo, { key, metaKey, ctrlKey, altKey, shiftKey, target }: KeyPress): boolean {
  // One-character keys are also compared in lower case, so `K` finds `k` when Caps Lock is on.
  // Longer names such as `Tab` must be equal as they stand.
  const isKey = combo.key === 'digit'
    ? /^[1-9]$/.test(key)
    : combo.key === key || (combo.key.length === 1 && combo.key === key.toLowerCase())
  // Stands before the `loose` exit, so a rule about the focus would hold for loose combinations
  // too.
  if (!isKey || !isWhereItMay(combo.field, target)) return false
  // Escape gets through with Control and Alt held as well.
  if (combo.loose) return true
  // `mod` takes Command or Control on any platform, `ctrl` takes Control but refuses Command, and
  // with neither both must be up. That is why `Cmd+Ctrl+Tab` finds nothing.
  const command = combo.mod ? metaKey || ctrlKey : combo.ctrl ? ctrlKey && !metaKey : !metaKey && !ctrlKey
  // Shift counts only when the combination names it. `/` leaves it open because some keyboards
  // need Shift to type it, while `k` refuses it, so `Cmd+Shift+K` isn't a search.
  return command && altKey === Boolean(combo.alt) && (combo.shift === undefined || shiftKey === combo.shift)
}

function isWhereItMay(field: KeyCombo['field'], target: EventTarget | null): boolean {
  if (!field) return true
  // The target may be null or something other than an element; the defaults then make it count as
  // no field.
  const { tagName = '', isContentEditable = false, value = '' } = (target ?? {}) as Partial<HTMLTextAreaElement>
  const isField = isContentEditable || tagName === 'INPUT' || tagName === 'TEXTAREA'
  // An empty `INPUT` doesn't count here, so the up arrow in a search field edits no message.
  if (field === 'composer') return tagName === 'TEXTAREA' && !value
  // `none` refuses every field, and `emptyOrNone` lets an empty one through.
  return !isField || (field === 'emptyOrNone' && !value)
}

/**
 * The modifiers come in a fixed order, however the combination was written. Tab with `ctrl` and
 * `shift` gives `⌃⇧Tab` on a Mac and `Ctrl+Shift+Tab` elsewhere.
 */
export function formatCombo({ key, ctrl, mod, alt, shift }: KeyCombo, mac: boolean): string {
  // Off the Mac `ctrl` and `mod` are the same key, so they share one name.
  const modifiers = mac
    ? [ctrl && '⌃', mod && '⌘', alt && '⌥', shift && '⇧']
    : [(ctrl || mod) && 'Ctrl', alt && 'Alt', shift && 'Shift']
  // A name from the table goes first, then a single character in upper case, then the key itself:
  // `k` becomes `K`, and `Enter` stays.
  const name = keyNames[key] ?? (key.length === 1 ? key.toUpperCase() : key)
  return [...modifiers, name].filter(Boolean).join(mac ? '' : '+')
}

/**
 * Looked up by the key of a combination, so the made-up key `digit` has its text here too.
 */
const keyNames: Readonly<Record<string, string>> = {
  ArrowUp: '↑', ArrowDown: '↓', ArrowLeft: '←', ArrowRight: '→', ' ': 'Space', Backspace: '⌫', Escape: 'Esc',
  digit: '1–9',
}

/** What the help shows, with the keys as this platform's keyboard names them. */
export function shortcutHelpRows(mac: boolean) {
  const all: readonly Shortcut[] = [...chatShortcuts, ...driveShortcuts]
  // Each shortcut has one group and so appears once. Within a group the rows keep the order of the
  // tables.
  return groups.map(group => ({
    group,
    rows: all
      .filter(shortcut => shortcut.group === group)
      .map(({ id, label, combos }) => ({ id, label, keys: combos.map(combo => formatCombo(combo, mac)) })),
  }))
}
