/** What the team vault takes from the machine: who is there, when to lock, and a clipboard that forgets. */
import type { VaultStore } from '../chat-core/vault/vaultStore.ts'
import type { DesktopBridge } from '../common/bridge.ts'

type VaultBridge = Pick<DesktopBridge, 'vaultCanUnlock' | 'vaultUnlock' | 'vaultProtect' | 'onVaultLock'>

/** Answers the function that stops it. */
export function followVault(vault: VaultStore, desktop: VaultBridge): () => void {
  let stopped = false
  const { hide, lock, lockIfLapsed, setUnlockHook } = vault.getState()
  desktop.vaultCanUnlock().then(
    can => can === true && !stopped && setUnlockHook(async () => (await desktop.vaultUnlock()) === true),
    (error: unknown) => console.warn('The desktop did not say whether it can ask who is there', error),
  )
  // The window stays out of pictures of the screen as long as a value can be read in it.
  const protect = (on: boolean) =>
    void desktop.vaultProtect(on).catch((error: unknown) => console.warn('The window is not protected', error))
  const stops = [
    vault.subscribe(({ revealed }, before) => {
      if ((revealed === null) !== (before.revealed === null)) protect(revealed !== null)
    }),
    desktop.onVaultLock(moment => (moment === 'blur' ? hide() : lock())),
  ]
  const lapse = setInterval(() => lockIfLapsed(), 30_000)
  return () => {
    stopped = true
    clearInterval(lapse)
    stops.forEach(stop => stop())
    setUnlockHook(null)
  }
}

type SecretClipboard = {
  write: (text: string) => Promise<void>
  /** Leaves alone what was copied since. */
  clearIfHolding: (text: string) => Promise<boolean>
  /** Calls back when the page ends. */
  onLeave: (run: () => void) => void
  /** Calls back once, when the window has the focus again. */
  onReturn: (run: () => void) => void
}

const CLEAR_MS = 30_000

/** Answers the function that copies a secret. It is cleared half a minute later, and at once when the page ends. */
export function createSecretCopy({ write, clearIfHolding, onLeave, onReturn }: SecretClipboard) {
  let copied = ''
  let timer: ReturnType<typeof setTimeout> | undefined

  function clear(): void {
    clearTimeout(timer)
    const text = copied
    copied = ''
    if (!text) return
    // Some engines open the clipboard only to the window that has the focus.
    clearIfHolding(text).catch(() => {
      copied ||= text
      onReturn(clear)
    })
  }

  onLeave(clear)
  return async (text: string): Promise<void> => {
    await write(text)
    clearTimeout(timer)
    copied = text
    timer = setTimeout(clear, CLEAR_MS)
  }
}
