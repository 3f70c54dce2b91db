import { useLayoutEffect, useState, useSyncExternalStore } from 'react'

export type Size = { width: number; height: number }

/** From this width the app shows list and content side by side, menus as popovers and forms as dialogs. */
export const splitWidth = 760

export function useWindowSize(): Size {
  return useSyncExternalStore(watch, read)
}

let last: Size = { width: 0, height: 0 }

function read(): Size {
  const { innerWidth: width, innerHeight: height } = window
  if (width !== last.width || height !== last.height) last = { width, height }
  return last
}

function watch(changed: () => void): () => void {
  window.addEventListener('resize', changed)
  return () => window.removeEventListener('resize', changed)
}

/** How wide an element is: a screen may stand beside others. */
export function useWidth(element: { current: HTMLElement | null }): number {
  const [width, setWidth] = useState(window.innerWidth)
  useLayoutEffect(() => {
    const observer = new ResizeObserver(([entry]) => setWidth(entry!.contentRect.width))
    observer.observe(element.current!)
    return () => observer.disconnect()
  }, [element])
  return width
}

/** How high an element is, 0 until it has been measured. */
export function useHeight(element: { current: HTMLElement | null }): number {
  const [height, setHeight] = useState(0)
  useLayoutEffect(() => {
    const measured = element.current
    if (!measured) return
    const observer = new ResizeObserver(() => setHeight(measured.offsetHeight))
    observer.observe(measured)
    return () => observer.disconnect()
  }, [element])
  return height
}
