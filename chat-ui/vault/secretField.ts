/**
 * A selection that begins outside a field takes its value along, and no listener of the field hears of it. What is copied
 * then is the text around it.
 */
export function leaveOutOfSelections(field: HTMLElement): () => void {
  const leaveOut = (event: Event) => {
    const selection = getSelection()
    if (event.target === field || !selection?.containsNode(field, true)) return
    event.preventDefault()
    if (event instanceof ClipboardEvent) event.clipboardData?.setData('text/plain', selection.toString())
  }
  document.addEventListener('copy', leaveOut)
  document.addEventListener('dragstart', leaveOut)
  return () => {
    document.removeEventListener('copy', leaveOut)
    document.removeEventListener('dragstart', leaveOut)
  }
}

/** What Shift marks: the way, how far, and how far with Ctrl. */
const steps: Readonly<Record<string, readonly [way: string, far: string, farther: string]>> = {
  ArrowLeft: ['left', 'character', 'word'],
  ArrowRight: ['right', 'character', 'word'],
  ArrowUp: ['backward', 'line', 'documentboundary'],
  ArrowDown: ['forward', 'line', 'documentboundary'],
  Home: ['backward', 'lineboundary', 'documentboundary'],
  End: ['forward', 'lineboundary', 'documentboundary'],
  PageUp: ['backward', 'documentboundary', 'documentboundary'],
  PageDown: ['forward', 'documentboundary', 'documentboundary'],
}

/**
 * What somebody marks on Linux can be pasted with the middle button of the mouse, in every program, until something else is
 * marked, and no page can clear that. The engine hands out only what is marked while it handles a key or the mouse. So this
 * field marks everything itself, a moment later.
 */
export function keepMarksHere(field: HTMLTextAreaElement): () => void {
  let waiting = 0
  const later = (work: () => void) => {
    waiting += 1
    setTimeout(() => {
      waiting -= 1
      work()
    })
  }
  const selectAll = () => later(() => field.select())
  const offsetAt = ({ clientX, clientY }: MouseEvent) =>
    document.caretPositionFromPoint?.(clientX, clientY)?.offset ?? field.value.length
  const mark = (from: number, to: number) =>
    later(() => field.setSelectionRange(Math.min(from, to), Math.max(from, to), to < from ? 'backward' : 'forward'))

  /** Where the pressed mouse began. */
  let anchor = 0
  const listeners = new AbortController()
  const { signal } = listeners
  field.addEventListener('mousedown', event => {
    if (event.button !== 0) return
    event.preventDefault()
    field.focus()
    if (event.detail > 1) return selectAll()
    const { selectionDirection, selectionEnd, selectionStart } = field
    const at = offsetAt(event)
    anchor = !event.shiftKey ? at : selectionDirection === 'backward' ? selectionEnd : selectionStart
    mark(anchor, at)
    const drag = new AbortController()
    const options = { signal: AbortSignal.any([signal, drag.signal]) }
    document.addEventListener('mousemove', moved => mark(anchor, offsetAt(moved)), options)
    document.addEventListener('mouseup', () => drag.abort(), options)
  }, { signal })
  field.addEventListener('keydown', event => {
    const [way, far, farther] = (event.shiftKey && steps[event.key]) || []
    if (!way) return
    event.preventDefault()
    later(() => getSelection()?.modify('extend', way, event.ctrlKey ? farther : far))
  }, { signal })
  // "Select all", by a key or from a menu.
  field.addEventListener('selectstart', event => {
    event.preventDefault()
    selectAll()
  }, { signal })
  field.addEventListener('beforeinput', event => {
    const { data, inputType } = event
    const isHistory = inputType.startsWith('history')
    // Undoing marks what it brings back. And what is typed right after a mark is meant to take its place.
    if (!event.cancelable || (!isHistory && waiting === 0)) return
    event.preventDefault()
    later(() => {
      if (isHistory) document.execCommand(inputType === 'historyUndo' ? 'undo' : 'redo')
      else if (inputType.startsWith('delete')) document.execCommand('delete')
      else document.execCommand('insertText', false, data ?? '\n')
    })
  }, { signal })
  // The engine would mark it again when the focus comes back.
  field.addEventListener('blur', () => field.setSelectionRange(field.selectionEnd, field.selectionEnd), { signal })
  return () => listeners.abort()
}
