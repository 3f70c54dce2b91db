import { useEffect, useRef } from 'react'
import { useKeys } from './keys.ts'

/** For a small menu beside its button: Escape closes it, and so does a press outside the element with the ref. */
export function useDismiss(isOpen: boolean, close: () => void) {
  const place = useRef<HTMLDivElement>(null)
  const latest = useRef(close)
  useEffect(() => {
    latest.current = close
  })
  useKeys({ Escape: close }, { active: isOpen })
  useEffect(() => {
    if (!isOpen) return
    const closeOutside = (event: PointerEvent) => {
      if (!place.current?.contains(event.target as Node)) latest.current()
    }
    document.addEventListener('pointerdown', closeOutside, true)
    return () => document.removeEventListener('pointerdown', closeOutside, true)
  }, [isOpen])
  return place
}
