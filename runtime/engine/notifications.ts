/*
 * Builds the `Notification` class that the app uses on top of a presenter, which does the showing.
 * What the presenter hears comes back as events of the instance. All instances of one class share
 * the time of the last sound, so a burst rings once.
 */
import { EventEmitter } from 'node:events'
import type { NotificationOptions, Platform, PlatformNotification } from '../../desktop/platform.ts'
import type { NotificationEvent } from './notificationView.ts'

type NotificationEvents = {
  show: []
  failed: [event: unknown, error: string]
  click: []
  reply: [event: unknown, text: string]
  action: []
}

export type Heard = (event: NotificationEvent, text?: string) => void

/** Where notifications are shown. */
export interface Presenter {
  /** Answers how to take it away again. */
  show(options: NotificationOptions, heard: Heard): Promise<() => void>
}

/** Within so many milliseconds of another one, a notification keeps silent. */
const ONE_SOUND_MS = 2000

export function createNotificationClass(presenter: () => Presenter): Platform['Notification'] {
  // Lets the first notification ring, whatever the clock says.
  let lastSound = -Infinity

  function withOneSound(options: NotificationOptions): NotificationOptions {
    if (options.silent) return options
    // Silenced ones move the time too. At 0, 1500 and 3000 ms only the first rings, since 3000 -
    // 1500 is below 2000. Those that ask for silence don't count.
    const isEcho = performance.now() - lastSound < ONE_SOUND_MS
    lastSound = performance.now()
    return { ...options, silent: isEcho }
  }

  return class Notification extends EventEmitter<NotificationEvents> implements PlatformNotification {
    static isSupported = () => true
    #options: NotificationOptions
    #shown: Promise<() => void> | undefined

    constructor(options: NotificationOptions) {
      super()
      this.#options = options
    }

    show(): void {
      this.#shown = presenter().show(withOneSound(this.#options), (event, text = '') => {
        if (event === 'reply') this.emit('reply', {}, text)
        else this.emit(event)
      })
      this.#shown.then(
        () => this.emit('show'),
        error => this.emit('failed', {}, String(error)),
      )
    }

    /**
     * Waits for a showing still under way; before `show`, or after a failed one, it does nothing.
     */
    close(): void {
      this.#shown?.then(
        takeAway => takeAway(),
        () => {},
      )
    }
  }
}
