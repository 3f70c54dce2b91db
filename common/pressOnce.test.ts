// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { pressOnce } from './pressOnce.ts'

beforeAll(pressOnce)
beforeEach(() => document.body.replaceChildren())

/** Clicks a number of times in a row, as the engine tells it, on what stands under the pointer by then. */
async function clickInARow(times: number, under: () => Element) {
  for (let detail = 1; detail <= times; detail += 1) {
    // Between two clicks, the page hears what has changed.
    await new Promise(done => setTimeout(done))
    for (const type of ['mousedown', 'click', ...(detail === 2 ? ['dblclick'] : [])]) {
      under().dispatchEvent(new MouseEvent(type, { detail, bubbles: true, cancelable: true, composed: true }))
    }
  }
}

function show(markup: string): HTMLElement {
  document.body.innerHTML = markup
  return document.body.firstElementChild as HTMLElement
}

test.each<[string, string, number, (control: HTMLElement) => void]>([
  ['the same button', '<button>Neste</button>', 3, () => {}],
  ['a document whose label now says that it is chosen', '<button aria-label="Leie.pdf"></button>', 3, control => {
    control.ariaLabel = 'Valgt, Leie.pdf'
  }],
  ['a word', '<p>Hei</p>', 3, () => {}],
  ['a button that asks whether one is sure', '<button>Forlat</button>', 1, control => {
    control.textContent = 'Bekreft: forlat'
  }],
  ['a button that was switched off while it made a link', '<button>Lag lenke</button>', 1, control => {
    control.toggleAttribute('disabled', true)
    control.toggleAttribute('disabled', false)
  }],
  ['a column whose head tells how it is sorted', '<button data-each-press>Endret</button>', 3, control => {
    control.textContent += ' ↓'
  }],
  ['a button of the next row that has the same words', '<button>Slett</button>', 1, control => {
    control.replaceWith(control.cloneNode(true))
  }],
  ['what has come where nothing was', '<p>Hei</p>', 1, control => {
    if (control.isConnected) control.outerHTML = '<button>Send</button>'
  }],
])('three clicks in a row on %s', async (_name, markup, counted, change) => {
  show(markup)
  const heard = { click: 0, dblclick: 0 }
  const hear = ({ type }: Event) => {
    heard[type as keyof typeof heard] += 1
    if (type === 'click') change(document.body.firstElementChild as HTMLElement)
  }
  for (const type in heard) document.body.addEventListener(type, hear)
  await clickInARow(3, () => document.body.firstElementChild!)
  for (const type in heard) document.body.removeEventListener(type, hear)
  expect(heard).toEqual({ click: counted, dblclick: counted > 1 ? 1 : 0 })
})

let time = 0
test.each([
  { moved: 5, ms: 250, presses: 1 },
  { moved: 5, ms: 600, presses: 2 },
  { moved: 20, ms: 250, presses: 2 },
  // These the engine would have counted, so the machine wants them to follow each other faster.
  { moved: 1, ms: 250, presses: 2 },
])('a first click $moved pixels beside another one and $ms ms after it: $presses of them press', ({ moved, ms, presses }) => {
  const button = show('<button>Forlat</button>')
  let heard = 0
  button.addEventListener('click', () => {
    heard += 1
    button.textContent = 'Bekreft: forlat'
  })
  time += 10_000
  for (const [clientX, timeStamp] of [[100, time], [100 + moved, time + ms]]) {
    for (const type of ['mousedown', 'click']) {
      const event = new MouseEvent(type, { detail: 1, clientX, bubbles: true, cancelable: true, composed: true })
      button.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: timeStamp }))
    }
  }
  expect(heard).toBe(presses)
})

test('what pays takes no press that drifted there from the row which opened it', () => {
  time += 10_000
  const heard: string[] = []
  const press = (clientX: number, timeStamp: number) => {
    const button = document.querySelector('button')!
    for (const type of ['mousedown', 'click']) {
      const event = new MouseEvent(type, { detail: 1, clientX, bubbles: true, cancelable: true, composed: true })
      button.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: timeStamp }))
    }
  }
  const listen = () => document.querySelector('button')!.addEventListener('click', event => heard.push((event.target as Element).textContent))
  show('<button>Kafé Måken</button>')
  listen()
  press(100, time)
  show('<button data-costly>Godkjenn i banken</button>')
  listen()
  press(105, time + 300)
  expect(heard).toEqual(['Kafé Måken'])
  press(105, time + 1000)
  expect(heard).toEqual(['Kafé Måken', 'Godkjenn i banken'])
})

test('what has opened under the pointer as a whole takes no press that drifted there, and a link in a mail works after the window woke', () => {
  const heard: string[] = []
  const press = (selector: string, clientX: number, timeStamp: number, detail = 1) => {
    const control = document.querySelector(selector)!
    const event = new MouseEvent('mousedown', { detail, clientX, bubbles: true, cancelable: true, composed: true })
    if (control.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: timeStamp }))) heard.push(selector)
  }
  time += 10_000
  show('<button id="row">Kafé Måken</button>')
  press('#row', 100, time)
  show('<article data-opens-there><button id="delete">Slett</button><a id="link">Bekreft</a><iframe srcdoc="a"></iframe></article>')
  press('#delete', 105, time + 300)
  press('iframe', 105, time + 400)
  press('iframe', 100, time + 450, 2)
  expect(heard).toEqual(['#row'])
  press('#link', 105, time + 1000)
  press('#delete', 110, time + 1200)
  // Its first click woke the window, where the row had been pressed long before.
  press('iframe', 110, time + 9000, 2)
  expect(heard).toEqual(['#row', '#link', '#delete', 'iframe'])
  // What its link opens hears of the same double click.
  press('iframe', 110, time + 19_000)
  show('<button id="pay">Betal</button>')
  press('#pay', 110, time + 19_200, 2)
  expect(heard.at(-1)).toBe('iframe')
})

test.each([
  ['woke the window', '<button>Demp</button>', 1],
  ['woke the window', '<button data-costly>Godkjenn i banken</button>', 0],
  ['woke the window', '<button data-costly="unasked">Svar</button>', 1],
  ['went into a frame', '<button>Demp</button>', 0],
  ['met it while it was off', '<button disabled>Neste</button>', 1],
  ['met it while it was off', '<button disabled data-costly>Godkjenn i banken</button>', 0],
  ['switched it off', '<button>Lag lenke</button>', 1],
])('after a click that %s, %s is pressed by the next one of the same double click: %i', async (what, markup, presses) => {
  time += 100_000
  const button = show(markup) as HTMLButtonElement
  let heard = 0
  button.addEventListener('click', () => (heard += 1))
  const fire = (target: EventTarget, type: string, timeStamp: number, detail = 0) => {
    const event = new MouseEvent(type, { detail, bubbles: type !== 'focus' && type !== 'blur', cancelable: true, composed: true })
    target.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: timeStamp }))
  }
  const press = (timeStamp: number, detail: number) => {
    fire(button, 'pointerdown', timeStamp)
    for (const type of ['mousedown', 'click']) if (!button.disabled) fire(button, type, timeStamp, detail)
  }
  if (what === 'woke the window' || what === 'went into a frame') {
    vi.spyOn(document, 'hasFocus').mockReturnValueOnce(what === 'went into a frame')
    fire(window, 'blur', time)
    fire(window, 'focus', time + 5000)
  } else {
    press(time + 5000, 1)
    if (what === 'switched it off') {
      button.disabled = true
      press(time + 5100, 2)
    }
    button.disabled = false
    await new Promise(done => setTimeout(done))
  }
  press(time + 5200, what === 'switched it off' ? 3 : 2)
  expect(heard).toBe(presses)
})

test('a held Enter presses once, and goes on only in the text where it makes lines', () => {
  show('<button>Lag lenke</button><textarea></textarea><textarea></textarea>')
  const [button, text, other] = [...document.body.children] as [Element, Element, Element]
  const heard: string[] = []
  const hear = ({ key, repeat }: KeyboardEvent) => heard.push(`${key}${repeat ? ' again' : ''}`)
  const press = (target: Element, init: KeyboardEventInit) => {
    heard.length = 0
    target.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true, ...init }))
    return heard
  }
  const beginLine = () => text.dispatchEvent(new InputEvent('input', { inputType: 'insertLineBreak', bubbles: true }))
  document.body.addEventListener('keydown', hear)

  expect(press(button, {})).toEqual(['Enter'])
  expect(press(button, { repeat: true })).toEqual([])
  // The focus has come here meanwhile.
  expect(press(text, { repeat: true })).toEqual([])

  press(text, { shiftKey: true })
  beginLine()
  expect(press(text, { shiftKey: true, repeat: true })).toEqual(['Enter again'])
  // Without Shift, it would send what is half written.
  expect(press(text, { repeat: true })).toEqual([])
  expect(press(other, { shiftKey: true, repeat: true })).toEqual([])

  // This one chose a word of the input method.
  press(text, { isComposing: true })
  expect(press(text, { repeat: true })).toEqual([])
  document.body.removeEventListener('keydown', hear)
})

test('a held space bar writes and scrolls on, but repeats nothing that a screen does', () => {
  const text = show('<textarea></textarea>')
  const press = (repeat = false) =>
    text.dispatchEvent(new KeyboardEvent('keydown', { key: ' ', repeat, bubbles: true, cancelable: true }))
  press()
  expect(press(true)).toBe(true)
  text.addEventListener('keydown', event => event.preventDefault(), { once: true })
  press()
  expect(press(true)).toBe(false)
})
