import { expect, test } from 'vitest'
import { fastClock } from '../chat/testing/clock.ts'
import { createAssistantNavigation, mayMeanSomethingElse, navigateBySpokenName } from './navigation.ts'

const pages = [
  { id: 'chats', label: 'Meldinger', aliases: ['samtaler', 'chat'] },
  { id: 'calendar', label: 'Kalender', aliases: ['Kalender'] },
  { id: 'a', label: 'Rapport' },
  { id: 'b', label: 'Rapport' },
]
const none = (name: string) => `Ingen tilgjengelig side heter «${name}». Bruk navnet fra menyen.`

test.each([
  ['Nuvra, gå til kalender takk.', 'Åpner Kalender.', 'calendar'],
  ['vis siden samtaler', 'Åpner Meldinger.', 'chats'],
  ['Kan du åpne  KALENDER?', 'Åpner Kalender.', 'calendar'],
  ['gå til ukjent', none('ukjent'), ''],
  ['vis siden ordren', none('ordren'), ''],
  ['gå til rapport', 'Flere sider heter «rapport». Bruk et mer presist navn fra menyen.', ''],
  ['ikke gå til kalender', null, ''],
  ['åpne «kalender»', null, ''],
  ['gå til', null, ''],
  ['hva er nytt?', null, ''],
])('%s: %s', (words, reply, page) => {
  let opened = ''
  expect(navigateBySpokenName(words, pages, id => (opened = id))).toBe(reply)
  expect([opened, mayMeanSomethingElse(words, pages)]).toEqual([page, false])
})

test.each(['åpne samtalen med Jonas', 'vis meg ordren'])('%s may mean no page at all', words =>
  expect(mayMeanSomethingElse(words, pages)).toBe(true))

test('a page counts as opened once it is shown, in the same company', async () => {
  const navigation = createAssistantNavigation({ clock: fastClock(1000) })
  expect(await navigation.navigateAndWait('chats')).toBe(false)
  let scope = 'solbakken'
  let current = 'home'
  let open = (id: string) => void setTimeout(() => (current = id), 2)
  const registry = { destinations: () => pages, open: (id: string) => open(id), current: () => current, scope: () => scope }
  const unregister = navigation.registerNavigationRegistry(registry)
  expect(await navigation.navigateAndWait('chats')).toBe(true)
  expect(await navigation.navigateAndWait('nowhere')).toBe(false)
  open = id => {
    current = id
    scope = 'fjordfrakt'
  }
  expect(await navigation.navigateAndWait('calendar')).toBe(false)
  navigation.registerNavigationRegistry({ ...registry, destinations: () => [] })
  unregister()
  expect(await navigation.navigateAndWait('chats')).toBe(false)
  expect(navigation.navigationDestinations()).toEqual([])
})
