import { EventEmitter } from 'node:events'
import type { Platform } from '../../desktop/platform.ts'

type Source = Platform['nativeTheme']['themeSource']

/** Light or dark: what the person chose for the app, else what the system shows. */
export class Theme extends EventEmitter<{ updated: [] }> {
  #source: Source = 'system'
  #systemIsDark = false
  #show: (scheme: 'light' | 'dark' | null) => void

  /** `show` makes all pages see a scheme, or the system's own again. */
  constructor(show: (scheme: 'light' | 'dark' | null) => void) {
    super()
    this.#show = show
  }

  get themeSource(): Source {
    return this.#source
  }

  set themeSource(source: Source) {
    if (source === this.#source) return
    this.#source = source
    this.#show(this.forced)
    this.emit('updated')
  }

  get shouldUseDarkColors(): boolean {
    return this.#source === 'system' ? this.#systemIsDark : this.#source === 'dark'
  }

  /** The scheme that pages must be shown, whatever the system has. */
  get forced(): 'light' | 'dark' | null {
    return this.#source === 'system' ? null : this.#source
  }

  /** Takes what a page saw, which is the system's scheme unless we show it another one. */
  systemChanged(isDark: boolean): void {
    if (this.#source !== 'system' || isDark === this.#systemIsDark) return
    this.#systemIsDark = isDark
    this.emit('updated')
  }
}
