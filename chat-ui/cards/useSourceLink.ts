import { useState } from 'react'
import { useHost } from '../host.tsx'

/** Opens an address that has been checked, and tells in its own place when that didn't work. */
export function useSourceLink() {
  const { openLink } = useHost()
  const [hasFailed, setHasFailed] = useState(false)
  const open = (url: string) => {
    setHasFailed(false)
    openLink(url).catch(() => setHasFailed(true))
  }
  return { open, hasFailed }
}
