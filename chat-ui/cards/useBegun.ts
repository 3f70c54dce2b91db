import { createContext, use, useState } from 'react'
import { useStore } from 'zustand'
import { useStores } from '../stores.tsx'

/**
 * Names the card around a control, so that what was begun in it is known again when the card was out of sight. Messages
 * give theirs. Without a name the controls forget when they go.
 */
export const cardScopeContext = createContext<string | null>(null)

/** Like `useState`, for what somebody has begun in a card. `name` tells the steps of one card apart. */
export function useBegun<Value>(name: string, initial: Value): [Value, (value: Value) => void] {
  const { begun } = useStores()
  const scope = use(cardScopeContext)
  const key = `${scope} ${name}`
  const [own, setOwn] = useState(initial)
  const kept = useStore(begun, state => (key in state ? state[key] as Value : initial))
  return scope === null ? [own, setOwn] : [kept, value => begun.setState({ [key]: value })]
}
