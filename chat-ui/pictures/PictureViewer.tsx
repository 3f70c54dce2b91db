/*
 * Shows a picture in a dialog and lets the person enlarge it, move it and step to its neighbours.
 * `PictureViewer` draws the surroundings and handles keys and buttons, while `LargePicture`,
 * passed as its child, handles wheel, double click and drag. Neither knows the list of pictures:
 * both report a step of 1 or -1, and the caller chooses what comes next. The zoom is state of
 * `LargePicture` and isn't reset by another `url`, so a caller that wants each picture to begin
 * fitted has to remount it, for instance with a new key.
 */
import { useEffect, useEffectEvent, useRef, useState, type PointerEvent, type ReactNode, type WheelEvent } from 'react'
import { IconButton, Spinner, Text, useFocusInside, useKeys } from '../kit/index.ts'
import styles from './PictureViewer.module.css'
import { fitted, moveBy, zoomAt } from './zoom.ts'

/** One picture large, with a way to its neighbours. It fills the nearest positioned ancestor. */
export function PictureViewer({ title, about, tools, caption, at, count, onStep, onClose, children }: {
  title: string
  about?: string
  /** Buttons at the end of the header. */
  tools?: ReactNode
  caption?: string
  /** Which of `count` pictures it is, from 0. */
  at: number
  count: number
  /** Asks for the next picture (1) or the one before (-1), also where there is none. */
  onStep: (step: number) => void
  onClose: () => void
  /** The `LargePicture`. */
  children: ReactNode
}) {
  const viewer = useRef<HTMLDivElement>(null)
  useKeys({ Escape: onClose }, { modal: true })
  // Sees the newest `onStep` at every key press, though the listener below is added only once.
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    if (event.key === 'ArrowLeft') onStep(-1)
    if (event.key === 'ArrowRight') onStep(1)
  })
  useFocusInside(viewer)
  useEffect(() => {
    window.addEventListener('keydown', onKey)
    return () => window.removeEventListener('keydown', onKey)
  }, [])
  return (
    <div ref={viewer} className={styles.viewer} role="dialog" aria-modal aria-label="Bilde" tabIndex={-1}>
      <header className={styles.header}>
        <IconButton icon="close" label="Lukk" size={40} onPress={onClose} />
        <div className={styles.words}>
          <Text as="div" lines={1} weight="600">{title}</Text>
          {about && <Text as="div" lines={1} size="meta" className={styles.about}>{about}</Text>}
        </div>
        {tools}
      </header>
      <div className={styles.body}>
        {children}
        {count > 1 && (
          <>
            <IconButton
              className={styles.previous} icon="back" label="Forrige bilde" size={44} disabled={at === 0}
              onPress={() => onStep(-1)}
            />
            <IconButton
              className={styles.next} icon="chevron-right" label="Neste bilde" size={44} disabled={at === count - 1}
              onPress={() => onStep(1)}
            />
          </>
        )}
      </div>
      {caption && <Text as="div" lines={4} className={styles.caption}>{caption}</Text>}
    </div>
  )
}

/**
 * In pixels; a drag must go further than this sideways to count.
 */
const SWIPE = 40

/** Grows with the wheel and a double click. While it fits, a drag sideways leads on. */
export function LargePicture({ url, failed, name, onError, onSwipe }: {
  url: string | null
  failed: boolean
  name: string
  onError: () => void
  onSwipe: (step: number) => void
}) {
  const frame = useRef<HTMLDivElement>(null)
  const [zoom, setZoom] = useState(fitted)
  // Where the pointer went down, or null while none is pressed.
  const from = useRef<{ x: number; y: number } | null>(null)

  // `zoomAt` counts from the frame's middle, the event from the window's corner. With a frame at
  // left 100 and 800 wide, a pointer at 600 gives 600 - 100 - 400 = 100, to the right of the
  // middle.
  const zoomBy = (factor: number, { clientX, clientY }: { clientX: number; clientY: number }) => {
    const { left, top, width, height } = frame.current!.getBoundingClientRect()
    const point = { x: clientX - left - width / 2, y: clientY - top - height / 2 }
    setZoom(last => zoomAt(last, factor, point, { width, height }))
  }
  const move = (x: number, y: number) => setZoom(last => moveBy(last, x, y, frame.current!.getBoundingClientRect()))
  // The exponential keeps the factor above 0 and lets equal turns up and down cancel out: a
  // `deltaY` of -300 enlarges about 2.7 times, 300 shrinks by as much. Once enlarged, a plain
  // wheel moves the picture instead.
  const onWheel = (event: WheelEvent) => {
    // Two fingers on a trackpad come as a wheel with the control key.
    if (event.ctrlKey || zoom.scale === 1) zoomBy(Math.exp(-event.deltaY / 300), event)
    else move(-event.deltaX, -event.deltaY)
  }
  const onPointerMove = (event: PointerEvent) => {
    if (from.current && zoom.scale > 1) move(event.movementX, event.movementY)
  }
  // From (300, 100) to (240, 120) gives x = -60 and y = 20: 60 is more than 40 and more than 30,
  // so the next picture is asked for. Ending at y = 150 would need more than 75 sideways, so
  // nothing happens. Without a start both distances are 0.
  const onPointerUp = (event: PointerEvent) => {
    const x = event.clientX - (from.current?.x ?? event.clientX)
    const y = event.clientY - (from.current?.y ?? event.clientY)
    from.current = null
    if (zoom.scale === 1 && Math.abs(x) > SWIPE && Math.abs(x) > 1.5 * Math.abs(y)) onSwipe(x < 0 ? 1 : -1)
  }

  if (!url) return <div className={styles.frame}>{failed ? 'Kunne ikke hente bildet' : <Spinner size={28} />}</div>
  return (
    <div
      ref={frame}
      className={styles.frame}
      onWheel={onWheel}
      onDoubleClick={event => (zoom.scale > 1 ? setZoom(fitted) : zoomBy(2, event))}
      onPointerDown={event => {
        from.current = { x: event.clientX, y: event.clientY }
        // Moves and the release still reach the frame when the pointer leaves it; otherwise `from`
        // could stay set after the button is let go.
        event.currentTarget.setPointerCapture(event.pointerId)
      }}
      onPointerMove={onPointerMove}
      onPointerUp={onPointerUp}
    >
      <img
        src={url}
        alt={name}
        draggable={false}
        style={{ transform: `translate(${zoom.x}px, ${zoom.y}px) scale(${zoom.scale})` }}
        onError={onError}
      />
    </div>
  )
}
