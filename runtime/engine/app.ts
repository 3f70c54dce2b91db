import { EventEmitter } from 'node:events'
import { mkdirSync, readFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import type { AppEvents, PlatformApp } from '../../desktop/platform.ts'
import { preventable } from './events.ts'
import { lockProfile, type InstanceLock } from './instanceLock.ts'

/** A window as the app's life cycle sees it. */
export interface ClosableWindow {
  /** Closes it unless a listener refuses; answers whether it is closing. */
  requestClose(): boolean
  readonly closed: Promise<void>
}

export type AppOptions = {
  argv: string[]
  version: string
  isPackaged: boolean
  /** Gets everything ready that windows need. */
  boot(): Promise<void>
  /** Ends all that `boot` began, even while it is still at it. */
  shutDown(): Promise<void>
  exit(code: number): void
  unreadChanged(): void
}

/** The life of the app, with its events in the order of Electron's. */
export class App extends EventEmitter<AppEvents> implements PlatformApp {
  readonly isPackaged: boolean
  readonly commandLine: { hasSwitch(name: string): boolean; getSwitchValue(name: string): string }
  unread = 0
  #options: AppOptions
  #name = 'zelto-chat'
  #userData: string | undefined
  #lock: InstanceLock | undefined
  #ready: Promise<void> | undefined
  #isReady = false
  #isEnding = false
  #windows = new Set<ClosableWindow>()
  #overdue: NodeJS.Timeout | undefined
  #questions = 0

  constructor(options: AppOptions) {
    super()
    this.#options = options
    this.isPackaged = options.isPackaged
    this.commandLine = {
      hasSwitch: name => options.argv.includes(`--${name}`),
      getSwitchValue: name =>
        options.argv.find(argument => argument.startsWith(`--${name}=`))?.slice(name.length + 3) ?? '',
    }
  }

  getVersion(): string {
    return this.#options.version
  }

  getName(): string {
    return this.#name
  }

  setName(name: string): void {
    this.#name = name
  }

  getPath(name: Parameters<PlatformApp['getPath']>[0]): string {
    switch (name) {
      case 'userData':
      case 'sessionData':
        return this.#userData ?? join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), this.#name)
      case 'downloads':
        return downloadsFolder()
      case 'home':
        return homedir()
      case 'temp':
        return tmpdir()
    }
  }

  setPath(_name: 'userData', path: string): void {
    this.#userData = path
  }

  /** There is no such panel here. */
  setAboutPanelOptions(): void {}

  /** Links are given to packaged apps only, by the desktop file that is installed with them. */
  setAsDefaultProtocolClient(): boolean {
    return false
  }

  setBadgeCount(count: number): boolean {
    this.unread = count
    this.#options.unreadChanged()
    return true
  }

  getLoginItemSettings(): { openAtLogin: boolean } {
    return { openAtLogin: false }
  }

  /** Packaged apps alone can be started with the desktop. */
  setLoginItemSettings(): void {}

  /** Windows alone groups by it. */
  setAppUserModelId(): void {}

  requestSingleInstanceLock(): boolean {
    const folder = this.getPath('userData')
    mkdirSync(folder, { recursive: true })
    this.#lock ??= lockProfile(folder, this.#options.argv, argv => {
      // Nobody listens before that.
      void this.whenReady().then(() => this.emit('second-instance', {}, argv))
    })
    return this.#lock.isHeld
  }

  isReady(): boolean {
    return this.#isReady
  }

  /** The engine starts when somebody first waits for it: a process that only hands over its command line needs none. */
  whenReady(): Promise<void> {
    this.#ready ??= this.#options.boot().then(
      () => {
        // An app that was ended meanwhile must not begin its work.
        if (this.#isEnding) return new Promise<undefined>(() => {})
        this.#isReady = true
        return undefined
      },
      error => {
        if (!this.#isEnding) {
          console.error(error instanceof Error ? error.message : error)
          this.exit(1)
        }
        return new Promise(() => {})
      },
    )
    return this.#ready
  }

  add(window: ClosableWindow): void {
    this.#windows.add(window)
    void window.closed.then(() => {
      this.#windows.delete(window)
      if (this.#windows.size > 0 || this.#isEnding) return
      if (!this.emit('window-all-closed')) this.quit()
    })
  }

  quit(): void {
    if (this.#isEnding) return
    this.#isEnding = true
    const event = preventable({})
    this.emit('before-quit', event)
    const windows = [...this.#windows]
    if (event.defaultPrevented || windows.some(window => !window.requestClose())) {
      this.#isEnding = false
      return
    }
    void Promise.all(windows.map(window => window.closed)).then(() => {
      this.emit('will-quit')
      return this.#end(0)
    })
  }

  /** The system wants the app to end, and nobody has kept it yet. */
  get isAskedToEnd(): boolean {
    return this.#overdue !== undefined
  }

  /** Ends soon, whatever a page does, unless the person answers a question so that the app stays. */
  end(): void {
    if (this.isAskedToEnd) return this.exit(1)
    this.#hurry()
    this.quit()
  }

  /** Waits for the answer of the person, who may have been asked whether the app shall end. */
  async ask<Answer>(question: Promise<Answer>): Promise<Answer> {
    this.#questions++
    try {
      return await question
    } finally {
      this.#questions--
      // By then, whoever asked has acted on the answer.
      setImmediate(() => {
        if (!this.isAskedToEnd) return
        clearTimeout(this.#overdue)
        this.#overdue = undefined
        if (this.#isEnding || this.#questions > 0) this.#hurry()
      })
    }
  }

  /** A page that hangs must not keep the app alive, nor a question that nobody answers. */
  #hurry(): void {
    this.#overdue = setTimeout(() => this.exit(1), 5000).unref()
  }

  exit(code = 0): void {
    this.#isEnding = true
    void this.#end(code)
  }

  async #end(code: number): Promise<void> {
    this.emit('quit')
    try {
      await Promise.all([this.#lock?.handedOver, this.#options.shutDown()])
    } catch (error) {
      console.error('The app did not end cleanly:', error)
    }
    this.#options.exit(code)
  }
}

function downloadsFolder(): string {
  const home = homedir()
  const configured = readOptional(join(process.env.XDG_CONFIG_HOME || join(home, '.config'), 'user-dirs.dirs'))
  const folder = /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(configured)?.[1]
  return folder?.replace('$HOME', home) ?? join(home, 'Downloads')
}

function readOptional(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}
