import { setTimeout as delay } from 'node:timers/promises'
import type { Presenter } from '../engine/notifications.ts'
import { findNotificationService } from './notificationService.ts'
import { connectSessionBus, type SessionBus } from './sessionBus.ts'
import { findTrayHost, type CreateTray } from './trayHost.ts'

/** What the person's desktop offers; null for each thing that it doesn't. */
export type Desktop = { bus: SessionBus | null; notifications: Presenter | null; createTray: CreateTray | null }

/** Looks what is on the session bus at `address`. A desktop that doesn't answer must not keep the app from starting. */
export async function findDesktop(address: string | null): Promise<Desktop> {
  const none: Desktop = { bus: null, notifications: null, createTray: null }
  if (!address) return none
  const look = async (): Promise<Desktop> => {
    const bus = await connectSessionBus(address)
    if (!bus) return none
    const [notifications, createTray] = await Promise.all([findNotificationService(bus), findTrayHost(bus)])
    return { bus, notifications, createTray }
  }
  try {
    return await Promise.race([look(), delay(2000, none, { ref: false })])
  } catch (error) {
    console.error(`The desktop's own services can't be used: ${(error as Error).message}`)
    return none
  }
}
