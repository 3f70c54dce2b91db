import { createStore, type StoreApi } from 'zustand/vanilla'

/** `anchor`: the row from which a range goes. */
export type Selection = { selected: readonly string[]; anchor: string | null }
export type Modifiers = { meta?: boolean; shift?: boolean }
/** `text` is what was typed before, when a first try failed. */
export type Renaming = { kind: 'file' | 'folder'; id: string; text?: string }

/** Which rows of a list are chosen, and which one gets a new name. The lists hand in their rows in order. */
export type DriveSelectionState = Selection & {
  renaming: Renaming | null
  click(id: string, modifiers: Modifiers, ordered: readonly string[]): void
  /** One row down (1) or up (-1); `extend` takes the rows between along. */
  step(delta: 1 | -1, extend: boolean, ordered: readonly string[]): void
  all(ids: readonly string[]): void
  set(ids: readonly string[]): void
  clear(): void
  /** Lets go of what isn't shown any more. */
  prune(shown: readonly string[]): void
  startRename(row: Renaming): void
  stopRename(): void
}
export type DriveSelectionStore = StoreApi<DriveSelectionState>

export function createDriveSelectionStore(): DriveSelectionStore {
  return createStore<DriveSelectionState>()((set, get) => ({
    selected: [],
    anchor: null,
    renaming: null,
    click: (id, modifiers, ordered) => set(clickSelection(get(), id, modifiers, ordered)),
    step: (delta, extend, ordered) => set(stepSelection(get(), delta, extend, ordered)),
    all: ids => set({ selected: ids, anchor: get().anchor ?? ids[0] ?? null }),
    set: ids => set({ selected: ids, anchor: ids[0] ?? null }),
    clear: () => set({ selected: [], anchor: null, renaming: null }),
    prune(shown) {
      const { selected, anchor, renaming } = get()
      const isShown = new Set(shown)
      const kept = selected.filter(id => isShown.has(id))
      if (kept.length === selected.length && (anchor === null || isShown.has(anchor))) return
      const isRenamedGone = renaming?.kind === 'file' && !isShown.has(renaming.id)
      set({
        selected: kept,
        anchor: anchor !== null && isShown.has(anchor) ? anchor : (kept[0] ?? null),
        ...(isRenamedGone && { renaming: null }),
      })
    },
    startRename: renaming => set({ renaming }),
    stopRename: () => set({ renaming: null }),
  }))
}

export function clickSelection(
  { selected, anchor }: Selection,
  id: string,
  { meta, shift }: Modifiers,
  ordered: readonly string[],
): Selection {
  if (meta) return { selected: selected.includes(id) ? selected.filter(one => one !== id) : [...selected, id], anchor: id }
  if (shift && anchor !== null) {
    const [from, to] = [ordered.indexOf(anchor), ordered.indexOf(id)]
    if (from >= 0 && to >= 0) return { selected: between(ordered, from, to), anchor }
  }
  return { selected: [id], anchor: id }
}

export function stepSelection(
  { selected, anchor }: Selection,
  delta: 1 | -1,
  extend: boolean,
  ordered: readonly string[],
): Selection {
  const only = (id: string | undefined): Selection => (id === undefined ? { selected: [], anchor: null } : { selected: [id], anchor: id })
  const from = anchor === null ? -1 : ordered.indexOf(anchor)
  if (from < 0) return only(delta > 0 ? ordered[0] : ordered.at(-1))
  const moved = (place: number) => Math.max(0, Math.min(ordered.length - 1, place + delta))
  if (!extend) return only(ordered[moved(from)])
  // The end that moves is the one away from the anchor.
  const chosen = new Set(selected)
  const last = ordered.findLastIndex(id => chosen.has(id))
  const first = ordered.findIndex(id => chosen.has(id))
  const end = last > from ? last : first >= 0 && first < from ? first : from
  return { selected: between(ordered, from, moved(end)), anchor }
}

const between = (ordered: readonly string[], one: number, other: number) =>
  ordered.slice(Math.min(one, other), Math.max(one, other) + 1)

const sets = new WeakMap<readonly string[], ReadonlySet<string>>()

/** Asked by every row, so it doesn't search the list. */
export function isSelected({ selected }: Pick<Selection, 'selected'>, id: string): boolean {
  let set = sets.get(selected)
  if (!set) sets.set(selected, (set = new Set(selected)))
  return set.has(id)
}
