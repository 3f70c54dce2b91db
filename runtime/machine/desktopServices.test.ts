/*
 * Runs the two lookups against a bus daemon of the tests' own, so the person's session bus isn't
 * touched. Two connections share that bus: `app` is handed to the code under test, and `desktop`
 * plays the programs that it talks to, so calls and signals really cross a socket. What arrives as
 * a signal, or without being awaited, is polled for with `vi.waitFor`. Names and objects that a
 * test puts on the bus stay there until the end.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Message, type Variant } from '@jellybrick/dbus-next'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { createNotificationClass } from '../engine/notifications.ts'
import { endCompanion, readyLine, startCompanion } from './companions.ts'
import { findNotificationService } from './notificationService.ts'
import { connectSessionBus, type SessionBus } from './sessionBus.ts'
import { findTrayHost } from './trayHost.ts'

/**
 * Holds the daemon's settings and its socket, so it must outlive both connections and the daemon.
 */
const folder = mkdtempSync(join(tmpdir(), 'zelto-bus-'))
let daemon: ReturnType<typeof startCompanion>
let app: SessionBus
/** Stands in for a desktop with the two services that the app looks for. */
let desktop: SessionBus

beforeAll(async () => {
  const address = `unix:path=${join(folder, 'bus')}`
  const settings = join(folder, 'bus.conf')
  writeFileSync(
    settings,
    `<busconfig><type>session</type><listen>${address}</listen><policy context="default"><allow send_destination="*"/>
     <allow own="*"/><allow receive_sender="*"/></policy></busconfig>`,
  )
  // `--nofork` keeps the daemon in the process that `endCompanion` signals later. The address is
  // written to descriptor 3, which is the fourth entry of `stdio`.
  daemon = startCompanion('dbus-daemon', [`--config-file=${settings}`, '--nofork', '--print-address=3'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  // Without this wait the connections could be tried before the socket exists, and
  // `connectSessionBus` would answer null.
  await readyLine(daemon, 'dbus-daemon')
  desktop = (await connectSessionBus(address))!
  app = (await connectSessionBus(address))!
})

afterAll(async () => {
  // The connections close before their daemon ends, and the folder goes last because the socket
  // lies in it.
  app.close()
  desktop.close()
  await endCompanion(daemon)
  rmSync(folder, { recursive: true, force: true })
})

test('notifications go to the desktop, and what the person does there comes back', async () => {
  // Nobody owns the name yet and the settings name no services to start, so neither of the bus's
  // lists has it.
  expect(await findNotificationService(app)).toBeNull()
  const shown: unknown[][] = []
  await desktop.bus.requestName('org.freedesktop.Notifications')
  // The outer array of each answer is the message body. `Notify` answers the new length of
  // `shown`, so the first notification gets id 1, and closing id 1 empties `shown[0]`.
  const service = desktop.offer('/org/freedesktop/Notifications', 'org.freedesktop.Notifications', {
    methods: {
      GetCapabilities: ['as', () => [['actions', 'inline-reply', 'body-markup']]],
      Notify: ['u', (...notification: unknown[]) => [shown.push(notification)]],
      CloseNotification: ['', (id: number) => void (shown[id - 1] = [])],
    },
  })
  // The lookup itself calls `GetCapabilities`, so the service has to be on offer before this.
  const presenter = (await findNotificationService(app))!
  const Notification = createNotificationClass(() => presenter)
  const notification = new Notification({
    title: 'Kari',
    body: '<b>Hei</b>',
    hasReply: true,
    actions: [{ type: 'button', text: 'Merk som lest' }],
  })
  const heard: unknown[] = []
  for (const event of ['show', 'click', 'action'] as const) notification.on(event, () => heard.push(event))
  notification.on('reply', (_event, text) => heard.push(text))
  notification.show()
  await vi.waitFor(() => expect(heard).toEqual(['show']))
  // Places 3 to 5 of the arguments are title, body and buttons. The `>` stays as it is, since only
  // `&` and `<` are escaped.
  expect(shown[0]!.slice(3, 6)).toEqual([
    'Kari',
    '&lt;b>Hei&lt;/b>',
    ['default', 'Åpne', 'action', 'Merk som lest', 'inline-reply', 'Svar'],
  ])

  service.signal('ActionInvoked', 'us', 1, 'default')
  service.signal('ActionInvoked', 'us', 1, 'action')
  service.signal('NotificationReplied', 'us', 1, 'Hei selv')
  await vi.waitFor(() => expect(heard).toEqual(['show', 'click', 'action', 'Hei selv']))
  // This ends in `CloseNotification` with id 1, which puts an empty list in the first place.
  notification.close()
  await vi.waitFor(() => expect(shown[0]).toEqual([]))
})

test('the item beside the clock has a menu, and both can be clicked', async () => {
  const items: string[] = []
  await desktop.bus.requestName('org.kde.StatusNotifierWatcher')
  desktop.offer('/StatusNotifierWatcher', 'org.kde.StatusNotifierWatcher', {
    methods: { RegisterStatusNotifierItem: ['', (item: string) => void items.push(item)] },
  })
  const tray = (await findTrayHost(app))!('/resources/icon.png')
  // The factory doesn't wait for the registration, so the name may arrive after the tray is
  // returned.
  await vi.waitFor(() => expect(items).toEqual([app.bus.name]))
  const heard: unknown[] = []
  tray.on('click', () => heard.push('click'))
  // Just the two members that the tray item reads, hence the cast below.
  const menu = { drawn: [{ id: 7, type: 'normal', label: 'Åpne', enabled: true }], choose: (id: number) => heard.push(id) }
  tray.setContextMenu(menu as never)

  const ask = async (path: string, face: string, member: string, signature = '', body: unknown[] = []) =>
    (await desktop.bus.call(new Message({ destination: items[0], path, interface: face, member, signature, body })))!.body
  const face = 'org.kde.StatusNotifierItem'
  const [all] = await ask('/StatusNotifierItem', 'org.freedesktop.DBus.Properties', 'GetAll', 's', [face])
  expect((all as Record<string, Variant>).IconThemePath!.value).toBe('/resources')
  await ask('/StatusNotifierItem', face, 'Activate', 'ii', [0, 0])

  // The item answers its whole menu whatever these arguments are. The body is the revision and
  // then the root, whose third value is the list of lines.
  const [, layout] = await ask('/MenuBar', 'com.canonical.dbusmenu', 'GetLayout', 'iias', [0, -1, []])
  const [, , [line]] = layout as [number, unknown, Variant<[number, Record<string, Variant>]>[]]
  const [id, { label }] = line!.value as [number, { label: Variant }]
  expect(label.value).toBe('Åpne')
  // The id from the layout goes back as it came, so `choose` hears 7.
  await ask('/MenuBar', 'com.canonical.dbusmenu', 'Event', 'isvu', [id, 'clicked', label, 0])
  expect(heard).toEqual(['click', 7])
})
