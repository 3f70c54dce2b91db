import { useEffect, useEffectEvent, useState } from 'react'
import { useShell, useStores } from '../stores.tsx'

/**
 * Runs `act` for every word that the desktop's menu sends from now on, for example `search` or `screenshot`. Whoever
 * knows the word acts on it; the others let it pass.
 */
export function useDesktopCommand(act: (name: string) => void): void {
  const { shell } = useStores()
  const command = useShell(state => state.desktopCommand)
  const [before] = useState(() => shell.getState().desktopCommand)
  const onCommand = useEffectEvent(act)
  useEffect(() => {
    if (command && command !== before) onCommand(command.name)
  }, [command, before])
}
