// @vitest-environment happy-dom
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { readBeforePress } from './readBeforePress.ts'

// The page has one thing, or one on the left and one on the right.
const pointer = { x: 100, y: 100 }
const thingAt = (x: number) => (x < 500 ? document.body.firstElementChild! : document.body.lastElementChild!)
beforeAll(() => {
  vi.useFakeTimers()
  vi.spyOn(document, 'elementFromPoint').mockImplementation(thingAt)
  readBeforePress()
})
afterAll(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

function fire(type: string, init: object = {}): boolean {
  const Kind = type.startsWith('key') ? KeyboardEvent : type.startsWith('pointer') ? PointerEvent : MouseEvent
  const place = { clientX: pointer.x, clientY: pointer.y }
  const event = new Kind(type, { bubbles: true, cancelable: true, detail: 1, ...place, ...init })
  return thingAt(pointer.x).dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: performance.now() }))
}
function moveTo(x: number): void {
  pointer.x = x
  fire('pointerover')
  fire('pointermove')
}
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const show = (markup: string) => {
  document.body.innerHTML = markup
}
const SEND = '<button data-costly="true">Godkjenn og send</button>'
const ANSWER = '<button data-costly="unasked">Svar</button>'

test.each<[string, boolean, () => unknown]>([
  ['which the hand was led to', true, () => {
    show(`<p>Hei</p>${SEND}`)
    moveTo(600)
  }],
  ['which the hand was led to from where a line has just come', true, async () => {
    show(`<p>Hei</p>${SEND}`)
    moveTo(497)
    await wait(600)
    document.body.firstElementChild!.replaceWith(Object.assign(document.createElement('p'), { textContent: 'Skriver …' }))
    await wait(200)
    moveTo(502)
    moveTo(520)
    moveTo(600)
  }],
  ['which came with a message', false, async () => {
    show(SEND)
    await wait(300)
  }],
  ['which came with a message a moment ago', false, () => show(SEND)],
  ['which came, and the hand trembles', false, async () => {
    show(SEND)
    await wait(300)
    moveTo(104)
  }],
  ['which came before the hand trembled', false, () => {
    show(SEND)
    moveTo(104)
  }],
  ['which came, and to which the hand has gone back', true, async () => {
    moveTo(497)
    show(`${SEND}<p>Hei</p>`)
    await wait(300)
    moveTo(502)
    moveTo(520)
    moveTo(497)
  }],
  ['which came a second ago', true, async () => {
    show(SEND)
    await wait(1200)
  }],
  ['which a wheel has brought', true, async () => {
    fire('wheel')
    show(SEND)
    await wait(200)
  }],
  ['which a wheel has brought as the scroll glided on', true, async () => {
    fire('wheel')
    for (let frame = 0; frame < 14; frame += 1) {
      await wait(50)
      fire('scroll')
    }
    show(SEND)
    await wait(200)
  }],
  ['which came while somebody wrote', false, async () => {
    fire('keydown', { key: 'a' })
    fire('input')
    show(SEND)
    await wait(200)
  }],
  ['of what a key has opened, after a slow answer', true, async () => {
    fire('keydown', { key: 'Enter' })
    show('<p data-awaited="true">Henter bilag 12 …</p>')
    await wait(3000)
    show(SEND)
    await wait(200)
  }],
  ['of what has opened by itself, after a slow answer', false, async () => {
    show('<p data-awaited="true">Henter bilag 12 …</p>')
    await wait(3000)
    show(SEND)
    await wait(200)
  }],
  ['that follows on the one that was pressed', false, async () => {
    show(SEND)
    await wait(2000)
    fire('mousedown')
    show(SEND)
    await wait(200)
  }],
  ['that was pushed away by an error and comes back', true, async () => {
    show(SEND)
    await wait(2000)
    fire('mousedown')
    const button = document.body.firstElementChild!
    show('<p>Grensen er låst.</p>')
    await wait(1000)
    document.body.replaceChildren(button)
    await wait(200)
  }],
  ['that the hand has left, and that comes after it', false, async () => {
    show(`<p>Hei</p>${SEND}`)
    moveTo(600)
    moveTo(100)
    await wait(2000)
    document.body.prepend(document.body.lastElementChild!)
    await wait(200)
  }],
  ['that opened by itself where the hand was going', false, () => {
    show(`<p>Hei</p><button data-costly="${performance.now()}">Godkjenn</button>`)
    moveTo(600)
  }],
  ['of a call that comes in while somebody presses other things', false, async () => {
    fire('mousedown')
    show(ANSWER)
    await wait(200)
  }],
  ['of a call that comes in, which the hand was led to', true, () => {
    show(`<p>Hei</p>${ANSWER}`)
    moveTo(600)
  }],
])('a click on a button %s counts: %s', async (_name, counts, lead) => {
  show('<p>Hei</p>')
  moveTo(100)
  await wait(2000)
  await lead()
  fire('pointerdown')
  fire('mousedown')
  expect(fire('click')).toBe(counts)
  // A key's click.
  expect(fire('click', { detail: 0 })).toBe(true)
})
