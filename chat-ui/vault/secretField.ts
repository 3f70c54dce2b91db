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
