import { useEffect, useState } from 'react'

/** What the server answers; null until it does. Asks anew when `ask` or `occasion` changes. */
export function useAnswer<Answer>(ask: () => Promise<Answer>, occasion?: unknown) {
  const [answer, setAnswer] = useState<Answer | null>(null)
  const [asked, setAsked] = useState(0)
  useEffect(() => {
    let isGone = false
    void ask().then(value => {
      if (!isGone) setAnswer(value)
    })
    return () => {
      isGone = true
    }
  }, [ask, occasion, asked])
  return { answer, setAnswer, askAgain: () => setAsked(count => count + 1) }
}
