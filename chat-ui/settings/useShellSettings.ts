import { useEffect, useState } from 'react'
import type { ShellSettings } from '../../common/records.ts'
import { useHost } from '../host.tsx'

/**
 * The settings of the window and the machine, read anew whenever somebody looks, since menus change them too.
 * `change` shows at once and answers what then holds. It rejects when the desktop refuses.
 */
export function useShellSettings() {
  const { shellSettings } = useHost()
  const [settings, setSettings] = useState<ShellSettings | null>(null)
  useEffect(() => {
    // Without them the rows stay away.
    shellSettings?.().then(setSettings, (error: unknown) => console.warn('No settings from the desktop', error))
  }, [shellSettings])

  async function change(changes: Partial<ShellSettings>): Promise<ShellSettings> {
    if (!shellSettings) throw new Error('Skallet svarer ikke.')
    setSettings(now => now && { ...now, ...changes })
    try {
      const answer = await shellSettings(changes)
      setSettings(answer)
      return answer
    } catch (error) {
      shellSettings().then(setSettings, () => console.warn('The desktop no longer tells its settings'))
      throw error
    }
  }
  return { settings, change }
}
