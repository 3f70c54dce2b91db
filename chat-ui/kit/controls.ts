/** Which elements can take the focus, and which one stands where another did. */

export const focusable = [
  'a[href]',
  'button:enabled',
  'input:enabled:not([type=radio])',
  'input[type=radio]:checked',
  'select:enabled',
  'textarea:enabled',
  '[tabindex="0"]',
].join()

export const canTakeFocus = (element: HTMLElement) =>
  element.isConnected
  && !element.matches(':disabled')
  && !element.closest('[inert]')
  && element.checkVisibility({ visibilityProperty: true })

export const controlsIn = (element: Element) =>
  [element as HTMLElement, ...element.querySelectorAll<HTMLElement>(focusable)]
    .filter(control => control.matches(focusable) && canTakeFocus(control))

/** Where an element stood in one of those around it. */
export type Place = { box: Element; self: Element; before: Element | null; after: Element | null }

/** The nearest first. */
export function placesOf(element: Element | null): Place[] {
  const places: Place[] = []
  for (let self = element; self?.parentElement; self = self.parentElement) {
    places.push({ box: self.parentElement, self, before: self.previousElementSibling, after: self.nextElementSibling })
  }
  return places
}

export const placeLeft = (places: readonly Place[]) => places.find(({ box }) => box.isConnected)

/** In a list, the next row moves up when one goes. */
export function controlOfNextRow({ self, before, after }: Place): HTMLElement | undefined {
  return [after, before]
    .filter(row => row?.isConnected && row.tagName === self.tagName && row.className === self.className)
    .flatMap(row => controlsIn(row!))[0]
}
