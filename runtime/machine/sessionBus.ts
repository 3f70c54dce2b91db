import { Message, sessionBus, Variant, type MessageBus } from '@jellybrick/dbus-next'

/** One signal of a service, as its listeners hear it. */
type Signal = { path: string; member: string; body: unknown[] }

/** A service on the desktop's session bus. */
export interface DesktopService {
  call<Result extends unknown[]>(member: string, signature: string, ...args: unknown[]): Promise<Result>
  onSignal(listener: (signal: Signal) => void): void
}

/** An object that other programs may ask for. */
export type Offer = {
  properties?: () => Record<string, Variant>
  /** Each with the signature of its answer, and with the values of that answer. */
  methods: Record<string, [signature: string, run: (...args: never[]) => unknown[] | void]>
}

/** The way to the programs of the person's desktop. */
export interface SessionBus {
  readonly bus: MessageBus
  /** Null when nothing on this desktop offers it. */
  find(name: string, path: string): Promise<DesktopService | null>
  /** Answers how to tell the listeners of a signal, and how to take the object back. */
  offer(path: string, face: string, object: Offer): {
    signal(member: string, signature: string, ...body: unknown[]): void
    end(): void
  }
  close(): void
}

/** Null when nobody answers there. */
export async function connectSessionBus(address: string): Promise<SessionBus | null> {
  const bus = sessionBus({ busAddress: address })
  const connected = await new Promise<boolean>(resolve => {
    bus.once('connect', () => resolve(true))
    // Later failures end the calls that they concern.
    ;(bus as unknown as NodeJS.EventEmitter).on('error', () => resolve(false))
  })
  if (!connected) return null

  async function call(destination: string, path: string, face: string, member: string, signature = '', body: unknown[] = []) {
    const answer = await bus.call(new Message({ destination, path, interface: face, member, signature, body }))
    return answer?.body ?? []
  }
  const callBus = (member: string, signature = '', ...body: unknown[]) =>
    call('org.freedesktop.DBus', '/org/freedesktop/DBus', 'org.freedesktop.DBus', member, signature, body)

  return {
    bus,
    async find(name, path) {
      const lists = await Promise.all([callBus('ListNames'), callBus('ListActivatableNames')])
      if (!lists.flat(2).includes(name)) return null
      return {
        call: async <Result extends unknown[]>(member: string, signature: string, ...args: unknown[]) =>
          (await call(name, path, name, member, signature, args)) as Result,
        onSignal(listener) {
          callBus('AddMatch', 's', `type='signal',interface='${name}',path='${path}'`).catch(() => {})
          bus.on('message', message => {
            if (message.interface === name && message.path === path && message.type === SIGNAL) listener(message)
          })
        },
      }
    },
    offer(path, face, object) {
      const answer = (message: Message) => {
        if (message.path !== path) return false
        const [signature, body] = answerOf(message, face, object) ?? []
        if (signature === undefined) return false
        bus.send(Message.newMethodReturn(message, signature, body))
        return true
      }
      bus.addMethodHandler(answer)
      return {
        signal: (member, signature, ...body) => bus.send(Message.newSignal(path, face, member, signature, body)),
        end: () => bus.removeMethodHandler(answer),
      }
    },
    close: () => bus.disconnect(),
  }
}

const SIGNAL = 4

function answerOf(message: Message, face: string, { properties, methods }: Offer): [string, unknown[]] | null {
  const { interface: asked, member, body } = message
  if (asked === face && Object.hasOwn(methods, member)) {
    const [signature, run] = methods[member]!
    return [signature, run(...(body as never[])) ?? []]
  }
  if (asked !== 'org.freedesktop.DBus.Properties' || !properties || body[0] !== face) return null
  if (member === 'GetAll') return ['a{sv}', [properties()]]
  const value = member === 'Get' && properties()[String(body[1])]
  return value ? ['v', [value]] : null
}
