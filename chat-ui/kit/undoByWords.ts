/**
 * Ctrl+Z takes back a word or more in every field of several lines. React writes the text into a field's default value
 * too, after each key, and with each such write the engine begins another step. Nobody reads that value while somebody
 * types.
 */
export function undoByWords(): void {
  const { prototype } = HTMLTextAreaElement
  const own = Object.getOwnPropertyDescriptor(prototype, 'defaultValue')!
  Object.defineProperty(prototype, 'defaultValue', {
    ...own,
    set(this: HTMLTextAreaElement, text: string) {
      if (this !== document.activeElement) own.set!.call(this, text)
    },
  })
}
