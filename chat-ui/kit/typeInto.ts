/** Puts text into a field the way typing does: the person can undo it, and the field tells of the change itself. */
export function typeInto(field: HTMLTextAreaElement, text: string, start: number, end: number): void {
  field.focus()
  field.setSelectionRange(start, end)
  // The one way that keeps the field's undo history. It is deprecated, and nothing else has taken its place.
  if (field === document.activeElement) return void document.execCommand('insertText', false, text)
  // It writes where the focus is, and what lies over the field keeps that.
  field.setRangeText(text, start, end, 'end')
  field.dispatchEvent(new InputEvent('input', { bubbles: true }))
}

/** Replaces what stands in a field. Whoever is at something else by then goes on there. */
export function retype(field: HTMLTextAreaElement, text: string): void {
  const { activeElement: at } = document
  typeInto(field, text, 0, field.value.length)
  if (at instanceof HTMLElement && at !== document.body) at.focus({ preventScroll: true })
}
