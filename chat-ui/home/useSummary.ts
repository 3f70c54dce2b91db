import { useEffect, useRef, useState } from 'react'
import { errorText } from '../../chat-core/api/errorText.ts'

type Ask = (options: { signal: AbortSignal; onText: (text: string) => void }) => Promise<string>

/** A summary that comes word by word. Whoever leaves ends the request; another `key` begins afresh. */
export function useSummary(ask: Ask) {
  const [state, setState] = useState(nothing)
  const running = useRef<AbortController | null>(null)
  useEffect(() => () => running.current?.abort(), [])

  async function start(): Promise<void> {
    if (state.busy) return
    const controller = new AbortController()
    running.current = controller
    const { signal } = controller
    const show = (next: Partial<typeof nothing>) => {
      if (!signal.aborted) setState({ ...nothing, ...next })
    }
    show({ busy: true })
    try {
      show({ text: await ask({ signal, onText: text => show({ busy: true, text }) }) })
    } catch (error) {
      show({ error: errorText(error, 'Nuvra svarte ikke.') })
    }
  }
  return { ...state, start }
}

const nothing = { text: '', error: '', busy: false }
