/**
 * A file or link that is dropped where nobody takes it would be opened in place of the app. Even when the desktop
 * process stops that, its start has already closed the meeting.
 */
export function refuseDrops(): void {
  window.addEventListener('dragover', event => {
    if (event.defaultPrevented || isForField(event)) return
    event.preventDefault()
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
  })
  window.addEventListener('drop', event => {
    if (!isForField(event)) event.preventDefault()
  })
}

/** Text may be dragged into a text field. */
function isForField({ dataTransfer, target }: DragEvent): boolean {
  return target instanceof Element && target.matches('input, textarea') && !dataTransfer?.types.includes('Files')
}
