/** The page on which somebody chooses what to share. It knows the three requests of its bridge and nothing more. */
import { pressOnce } from '../../common/pressOnce.ts'
import type { PickerBridge, PickerSource } from './records.ts'

pressOnce()
const { screenPicker } = window as unknown as { screenPicker: PickerBridge }
/**
 * The cast hides a missing element, so each id used here must exist in the page.
 */
const part = <Part extends HTMLElement = HTMLButtonElement>(id: string) => document.getElementById(id) as Part
const [list, share] = [part<HTMLElement>('list'), part('share')]
const tabs = { screen: part('screen'), window: part('window') }
const NOTHING = { screen: 'Fant ingen skjermer.', window: 'Fant ingen vinduer å dele.' }

/**
 * Null until the answer is there, unlike an empty list, for which the page says that it found
 * nothing.
 */
let sources: PickerSource[] | null = null
let active: PickerSource['kind'] = 'screen'
let selected: string | null = null

function open(tab: PickerSource['kind']): void {
  active = tab
  for (const [kind, button] of Object.entries(tabs)) {
    button.setAttribute('aria-selected', String(kind === tab))
    // Only the chosen tab is reached with the Tab key; the arrow keys lead to the other.
    button.tabIndex = kind === tab ? 0 : -1
  }
  list.setAttribute('aria-labelledby', tab)
  if (!sources) return
  const cards = sources.filter(source => source.kind === tab).map(createCard)
  list.replaceChildren(...(cards.length > 0 ? cards : [NOTHING[tab]]))
}

function createCard(source: PickerSource): HTMLElement {
  const card = document.createElement('button')
  card.type = 'button'
  card.className = 'card'
  // Cards are made anew at each change of tab, so the mark comes from the remembered id.
  card.setAttribute('aria-pressed', String(source.id === selected))
  const name = document.createElement('span')
  name.className = 'name'
  name.append(...pictures(source.icon), source.name || (source.kind === 'screen' ? 'Skjerm' : 'Vindu'))
  const thumbnail = document.createElement('span')
  thumbnail.className = 'thumbnail'
  thumbnail.append(...pictures(source.thumbnail))
  card.append(thumbnail, name)
  card.onclick = ({ detail }) => {
    // The first click of a double click has a detail of 1 and selects; the second has 2 and shares
    // at once. A press by keyboard counts 0, so it only selects.
    if (detail >= 2) return finish(screenPicker.pick(source.id))
    selected = source.id
    share.disabled = false
    for (const other of list.querySelectorAll('.card')) other.setAttribute('aria-pressed', String(other === card))
  }
  return card
}

function pictures(address: string | null): HTMLImageElement[] {
  if (!address) return []
  const picture = new Image()
  picture.src = address
  picture.alt = ''
  return [picture]
}

/** The answer closes the window, whatever it was. */
function finish(answer: Promise<unknown>): void {
  // Also runs when the request fails or the source is gone, so the picker never stays open after
  // an answer.
  const close = () => window.close()
  answer.then(close, close)
}

for (const [kind, other] of [['screen', 'window'], ['window', 'screen']] as const) {
  tabs[kind].onclick = () => open(kind)
  tabs[kind].onkeydown = event => {
    if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') return
    // With two tabs both arrows lead to the same place. The focus has to follow, as the tab left
    // behind is out of the Tab order now.
    open(other)
    tabs[other].focus()
  }
}
share.onclick = () => selected !== null && finish(screenPicker.pick(selected))
part('cancel').onclick = () => finish(screenPicker.cancel())
addEventListener('keydown', event => {
  if (event.key === 'Escape') finish(screenPicker.cancel())
})

// Marks the tabs before the sources are there; the list itself stays as it is until then.
open(active)
screenPicker.sources().then(
  found => {
    // Must be set before the tab is opened, which draws no cards while this is null.
    sources = found
    const onlyWindows = found.length > 0 && !found.some(source => source.kind === 'screen')
    // With windows but no screen the first view would be empty, so the other tab opens. Otherwise
    // the tab stays that was chosen while waiting.
    open(onlyWindows ? 'window' : active)
  },
  () => list.replaceChildren('Kunne ikke hente skjermene.'),
)
