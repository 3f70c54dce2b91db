/*
 * Maps keys to moves of the selection and to verbs on the chosen documents. Each handler passes a
 * guard that turns presses in fields away, and some pass a second one that leaves buttons and
 * links alone. Handlers answer whether they acted. The stores are read at the moment of the press,
 * so a handler works with the current selection and the current order of the list.
 */
import type { RefObject } from 'react'
import { shownList } from '../../../chat-core/drive/workspace.ts'
import { useKeys } from '../../kit/index.ts'
import { useDrive, useStores } from '../../stores.tsx'
import type { ListHandle } from './listRows.ts'
import type { RunFileVerb } from './useFileVerb.ts'

type Press = KeyboardEvent & { mod: boolean }

/** The keys of a file manager. They act on the documents of the list, wherever in the workspace the focus is. */
export function useWorkspaceKeys(list: RefObject<ListHandle | null>, runVerb: RunFileVerb): void {
  const stores = useStores()
  const { driveSelection } = stores
  const hasDocument = useDrive(state => state.activeId !== null)
  const selected = () => driveSelection.getState().selected
  const order = () => shownList(stores).files.map(file => file.file_id)

  /** Fields keep their keys, and so do names that are being written. */
  const outsideFields = (act: (press: Press) => boolean) => (event: KeyboardEvent) => {
    // While a document is being renamed every key here is left alone, even when the focus is
    // outside the name's field.
    if (event.altKey || isField(event.target) || driveSelection.getState().renaming) return false
    // The flag is set on the event itself. A spread copy would lose key, target and the modifiers,
    // which are getters on the event's prototype.
    return act(Object.assign(event, { mod: event.metaKey || event.ctrlKey }))
  }
  /** A button that has the focus is pressed by them. */
  const onRows = (act: (press: Press) => boolean) =>
    outsideFields(press => (isOtherControl(press.target) ? false : act(press)))

  const run = (verb: Parameters<RunFileVerb>[0]) => {
    runVerb(verb, selected())
    return true
  }
  // With none or several chosen this answers false and runs nothing.
  const ifOne = (verb: Parameters<RunFileVerb>[0]) => selected().length === 1 && run(verb)

  const step = (delta: 1 | -1) => outsideFields(({ mod, shiftKey }) => {
    // Command or Ctrl with the down arrow opens a single chosen document. With several chosen, or
    // with the up arrow, the press moves the selection like a plain arrow.
    if (mod && delta > 0 && selected().length === 1) return run('open')
    const ids = order()
    if (ids.length === 0) return false
    driveSelection.getState().step(delta, shiftKey, ids)
    const { anchor, selected: chosen } = driveSelection.getState()
    // The anchor is one end of the chosen range, and the end that moved is the other. With anchor
    // b, [b, c, d] gives d and [a, b] gives a. A single chosen document is both ends, so it is
    // revealed itself.
    const moved = chosen[0] === anchor ? chosen.at(-1) : chosen[0]
    if (moved) list.current?.reveal(moved)
    return true
  })
  const selectAll = outsideFields(({ mod }) => {
    const ids = order()
    // A plain "a" is not taken, and neither is the shortcut in a list without documents.
    if (!mod || ids.length === 0) return false
    driveSelection.getState().all(ids)
    return true
  })
  const open = outsideFields(({ mod }) => mod && ifOne('open'))

  useKeys({
    'ArrowDown': step(1),
    'ArrowUp': step(-1),
    'a': selectAll,
    'o': open,
    'Backspace': outsideFields(({ mod }) => mod && selected().length > 0 && run('trash')),
    'Enter': onRows(({ mod }) => !mod && ifOne('rename')),
    ' ': onRows(({ mod }) => !mod && ifOne('preview')),
    'Escape': outsideFields(() => {
      driveSelection.getState().clear()
      return false
    }),
    // An open document lies over the list.
  }, { active: !hasDocument })
}

/**
 * Checkboxes are left out because nothing is typed into them, so arrows and shortcuts still work
 * from there.
 */
const isField = (target: EventTarget | null) =>
  target instanceof HTMLElement
  && (target.isContentEditable || target.matches('input:not([type=checkbox]), textarea, select'))

/**
 * Rows are themselves focusable and would match the first selector, so they are excluded by their
 * mark. Checkboxes do count here: Space must tick them and not open a preview.
 */
const isOtherControl = (target: EventTarget | null) =>
  target instanceof Element && target.matches('button, a, input, [tabindex="0"]') && !target.matches('[data-row]')
