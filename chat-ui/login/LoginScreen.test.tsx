// @vitest-environment happy-dom
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { expect, test } from 'vitest'
import { LoginScreen } from './LoginScreen.tsx'

test('a code that is pasted with blanks signs in', () => {
  const page = document.body.appendChild(document.createElement('div'))
  const root = createRoot(page)
  const codes: string[] = []
  const signIn = (_environment: unknown, _phone: string, code: string) => void codes.push(code)
  // With `codeSent` true from the start, the code field shows as soon as SMS is chosen.
  const sms = { codeSent: true, onRequestCode: () => {}, onReset: () => {}, onSignIn: signIn }
  const screen = <LoginScreen busy={false} error={null} onPassword={() => {}} sms={sms} />
  flushSync(() => root.render(screen))
  const button = (name: string) => [...page.querySelectorAll('button')].findLast(one => one.textContent.includes(name))!
  const fill = (field: HTMLInputElement, text: string) => flushSync(() => {
    // Pasting leaves out what is longer than a field takes.
    const value = field.maxLength > 0 ? text.slice(0, field.maxLength) : text
    // React puts its own `value` setter on the element to remember the last text. The prototype's
    // setter goes past it, so the event counts as a change.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, value)
    field.dispatchEvent(new InputEvent('input', { bubbles: true }))
  })
  flushSync(() => button('SMS').click())
  // This field is read-only once a code is sent, which stops typing but no script.
  fill(page.querySelector('input')!, '911 22 333')
  // Eight characters: a `maxLength` of 6 would leave " 904 6", so four digits, and the button
  // would stay disabled.
  fill(page.querySelector('[aria-label=Engangskode]')!, ' 904 630')
  flushSync(() => button('Logg inn').click())
  expect(codes).toEqual(['904630'])
  root.unmount()
})
