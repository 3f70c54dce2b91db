import { createContext, use, useEffect, useRef, useState } from 'react'

/** Answers false to leave the key to whoever is below. */
type KeyHandler = (event: KeyboardEvent) => boolean | void
/** By the names that key events give them. */
type Keys = Readonly<Partial<Record<string, KeyHandler>>>
type Layer = { level: number; order: number; modal: boolean; keys: () => Keys }

/**
 * How far above the page something lies. What is drawn anew below, as when the window changes its form, stays below.
 */
export const keyLevelContext = createContext(0)

/**
 * Takes Escape, Enter and whatever else `keys` names while `active`. One stack decides who is asked: the newest first, an inner component
 * before the one around it, and nobody below a `modal` layer. So a menu closes before the dialog under it.
 */
export function useKeys(
  keys: Keys,
  { active = true, modal = false }: { active?: boolean; modal?: boolean } = {},
): void {
  const latest = useRef(keys)
  useEffect(() => {
    latest.current = keys
  })
  const level = use(keyLevelContext)
  // Numbers are drawn while rendering, since effects run from the inside out and would put the inner layer below.
  const [order, setOrder] = useState(nextOrder)
  const [wasActive, setWasActive] = useState(active)
  if (active !== wasActive) {
    setWasActive(active)
    setOrder(nextOrder)
  }
  useEffect(() => {
    if (!active) return
    const layer: Layer = { level, order, modal, keys: () => latest.current }
    if (layers.length === 0) window.addEventListener('keydown', ask, true)
    layers.push(layer)
    layers.sort((a, b) => b.level - a.level || b.order - a.order)
    return () => {
      layers.splice(layers.indexOf(layer), 1)
      if (layers.length === 0) window.removeEventListener('keydown', ask, true)
    }
  }, [active, modal, level, order])
}

const layers: Layer[] = []
let drawn = 0
const nextOrder = () => ++drawn

function ask(event: KeyboardEvent): void {
  // While a word is being composed, the keys belong to the input method.
  if (event.defaultPrevented || event.isComposing) return
  for (const layer of layers) {
    const handler = layer.keys()[event.key]
    if (handler && handler(event) !== false) {
      event.preventDefault()
      event.stopPropagation()
      return
    }
    if (layer.modal) return
  }
}
