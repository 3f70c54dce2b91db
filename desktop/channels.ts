/** Every request that pages may make of the desktop process, with who answers it. */
import type { BuildInfo } from '../common/records.ts'
import type { AbsentControllers } from './absent.ts'
import type { Accounts } from './accounts/accounts.ts'
import type { Log } from './diagnostics/diagnostics.ts'
import { answerUpdates } from './diagnostics/updates.ts'
import { environmentKey } from './policy.ts'
import type { Handle } from './window/pageBridge.ts'

/** The answer of a request that has nothing else to tell. */
const done = true as const

export function registerChannels(
  handle: Handle,
  options: {
    accounts: Accounts
    controllers: Pick<AbsentControllers, 'artifacts' | 'room' | 'updates'>
    build: BuildInfo
    log: Log
  },
): void {
  const { accounts, controllers, build, log } = options
  const { state, session, keys, browserSignIn } = accounts
  const { artifacts, room, updates } = controllers

  handle('zelto:session:load', () => session.load())
  handle('zelto:session:save', record => session.save(record))
  handle('zelto:session:clear', () => session.clear())
  handle('zelto:setUpstream', baseUrl => {
    environmentKey(baseUrl)
    state.upstream = baseUrl as string
    return done
  })
  handle('zelto:signIn', baseUrl => browserSignIn.start(baseUrl as string))

  handle('zelto:e2ee:load', account => keys.load(account))
  handle('zelto:e2ee:save', (account, blob) => keys.save(account, blob))
  handle('zelto:e2ee:clear', async account => {
    await keys.clear(account)
    return done
  })

  handle('zelto:room:open', seat => room.open(seat))
  handle('zelto:room:close', () => {
    room.close()
    return done
  })
  handle('zelto:room:handoff', () => room.handoff(), true)
  handle(
    'zelto:room:leave',
    reason => {
      room.close(typeof reason === 'string' ? reason : undefined)
      return done
    },
    true,
  )
  handle('zelto:artifact:connectKiro', () => artifacts.connectKiro())

  handle('zelto:build', () => build)
  handle('zelto:updates', (...args) => answerUpdates(args, { ...updates, packaged: build.packaged }))
  handle(
    'zelto:diagnostics:error',
    error => {
      const { message, stack } = (error ?? {}) as { message?: unknown; stack?: unknown }
      log('error', `renderer boundary: ${String(message).slice(0, 1000)} ${String(stack).slice(0, 3000)}`)
      return done
    },
    true,
  )
}
