import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { ShellSettings } from '../../common/records.ts'
import { createLoads } from '../../chat-core/chat/accountChange.ts'
import { sameValue } from '../../chat-core/values.ts'
import { useHost } from '../host.tsx'
import { useAppActive, useInterval } from '../shell/activity.ts'

const LOOK_MS = 400

/**
 * What the desktop has, for as long as somebody looks: menus and keys change it too, and tell the page nothing. Null until
 * it has answered. `change` shows something at once, and then what `send` answers.
 */
export function useDesktopValue<Value>(ask: (() => Promise<Value>) | undefined) {
  const [value, setValue] = useState<Value | null>(null)
  const [looks] = useState(() => createLoads(() => () => true))
  const take = (now: Value | undefined) =>
    now !== undefined && setValue(before => (sameValue(before, now) ? before : now))
  const isLooking = useRef(false)
  async function look(failed: (error: unknown) => void) {
    // Asked again and again before it has answered, a busy desktop would never be heard.
    if (!ask || isLooking.current) return
    isLooking.current = true
    await looks.newest(ask).then(take, failed)
    isLooking.current = false
  }
  const lookFirst = useEffectEvent(() => look(error => console.warn('The desktop doesn\'t tell its settings', error)))
  useEffect(() => void lookFirst(), [])
  // The first one has told of a desktop that doesn't answer.
  const lookAgain = () => void look(() => {})
  useInterval(useAppActive() && ask !== undefined, LOOK_MS, lookAgain)

  async function change(shown: Value | null, send: () => Promise<Value>): Promise<Value> {
    setValue(shown)
    looks.outdate()
    try {
      const answer = await send()
      setValue(answer)
      return answer
    } finally {
      looks.outdate()
      lookAgain()
    }
  }
  return { value, change }
}

/** The settings of the window and the machine. `change` answers what then holds, and rejects when the desktop refuses. */
export function useShellSettings() {
  const { shellSettings } = useHost()
  const { value: settings, change } = useDesktopValue(shellSettings && (() => shellSettings()))
  return {
    settings,
    async change(changes: Partial<ShellSettings>): Promise<ShellSettings> {
      if (!shellSettings) throw new Error('Skallet svarer ikke.')
      return change(settings && { ...settings, ...changes }, () => shellSettings(changes))
    },
  }
}
