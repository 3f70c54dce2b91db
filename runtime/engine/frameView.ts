/** What the person does in an embedded view, in the words of the engine that runs it. */
export type ViewInput = { method: string; params: object }

type Surroundings = {
  /** Hears what the person does in the view. */
  tell(input: ViewInput): void
  /** Acts on a key that is the app's own. Answers whether it did. */
  takesKey(event: KeyboardEvent): boolean
}

export type FrameView = ReturnType<typeof createFrameView>

/**
 * Shows pages that run in another engine, as pictures above this one, and tells what the person does there. Pages run
 * this function from its text, so it uses nothing outside itself.
 */
export function createFrameView() {
  type Bounds = { x: number; y: number; width: number; height: number }
  const shown = new Map<number, { host: HTMLElement; picture: HTMLImageElement }>()

  function modifiersOf(event: KeyboardEvent | MouseEvent): number {
    return Number(event.altKey) + 2 * Number(event.ctrlKey) + 4 * Number(event.metaKey) + 8 * Number(event.shiftKey)
  }

  function create({ tell: input, takesKey }: Surroundings) {
    const host = document.createElement('div')
    host.popover = 'manual'
    host.style.cssText = 'position: fixed; inset: auto; margin: 0; padding: 0; border: 0; outline: 0; background: #fff'
    const picture = new Image()
    picture.draggable = false
    picture.style.cssText = 'display: block; width: 100%; height: 100%; object-fit: cover; object-position: 0 0'
    // The keys go to a field, so that the page around takes none of them for a shortcut of its own.
    const keys = document.createElement('textarea')
    keys.ariaLabel = 'Innebygd side. Trykk Escape to ganger for å komme ut.'
    keys.style.cssText = 'position: absolute; inset: 0; width: 1px; height: 1px; opacity: 0; resize: none'
    host.append(picture, keys)

    const mouse = (type: string) => (event: MouseEvent) => {
      const { left, top } = host.getBoundingClientRect()
      const button = event.type === 'pointermove' ? 'none' : ['left', 'middle', 'right'][event.button]
      const wheel = event instanceof WheelEvent && { deltaX: event.deltaX, deltaY: event.deltaY }
      const [x, y, modifiers] = [event.clientX - left, event.clientY - top, modifiersOf(event)]
      const clickCount = type === 'mousePressed' || type === 'mouseReleased' ? Math.max(1, event.detail) : 0
      const params = { type, x, y, button, buttons: event.buttons, clickCount, modifiers, ...wheel }
      input({ method: 'Input.dispatchMouseEvent', params })
    }
    /** The first Escape is the embedded page's, and a second one right after leads back to the page around it. */
    let hasEscaped = false
    function leaves({ key }: KeyboardEvent): boolean {
      const isSecond = hasEscaped && key === 'Escape'
      hasEscaped = key === 'Escape' && !isSecond
      if (isSecond) document.querySelector<HTMLElement>('[role=tab][aria-selected=true]')?.focus()
      return isSecond
    }
    const key = (type: string) => (event: KeyboardEvent) => {
      if (event.defaultPrevented) return
      if (type === 'keyDown' && (leaves(event) || takesKey(event))) return event.preventDefault()
      const isShortcut = event.ctrlKey || event.metaKey
      // The other engine has a clipboard of its own; the field takes ours.
      if (isShortcut && event.key.toLowerCase() === 'v') return
      event.preventDefault()
      const text = event.key === 'Enter' ? '\r' : event.key.length === 1 && !isShortcut ? event.key : undefined
      const commands = isShortcut && event.key.toLowerCase() === 'a' ? ['selectAll'] : undefined
      const { code, keyCode: windowsVirtualKeyCode } = event
      const params = { type, key: event.key, code, windowsVirtualKeyCode, modifiers: modifiersOf(event) }
      input({ method: 'Input.dispatchKeyEvent', params: type === 'keyDown' ? { ...params, text, commands } : params })
    }
    const press = mouse('mousePressed')
    host.addEventListener('mousedown', event => {
      event.preventDefault()
      keys.focus()
      press(event)
    })
    host.addEventListener('mouseup', mouse('mouseReleased'))
    host.addEventListener('pointermove', mouse('mouseMoved'))
    host.addEventListener('wheel', mouse('mouseWheel'), { passive: true })
    host.addEventListener('contextmenu', event => {
      event.preventDefault()
      event.stopPropagation()
    })
    keys.addEventListener('keydown', key('keyDown'))
    keys.addEventListener('keyup', key('keyUp'))
    // What comes without a key of its own: pasted, composed or spoken.
    keys.addEventListener('input', () => {
      if (keys.value) input({ method: 'Input.insertText', params: { text: keys.value } })
      keys.value = ''
    })
    return { host, picture }
  }

  return {
    /** Puts a view in its place, in pixels of this page; without one it goes. */
    place(id: number, bounds: Bounds | null, surroundings: Surroundings): void {
      const known = shown.get(id)
      if (!bounds) {
        known?.host.remove()
        shown.delete(id)
        return
      }
      const view = known ?? create(surroundings)
      shown.set(id, view)
      const { host } = view
      for (const [name, value] of Object.entries({ left: bounds.x, top: bounds.y, width: bounds.width, height: bounds.height })) {
        host.style.setProperty(name, `${value}px`)
      }
      const isVisible = bounds.width > 0 && bounds.height > 0
      if (!host.isConnected) document.documentElement.append(host)
      if (host.matches(':popover-open') !== isVisible) host.togglePopover(isVisible)
    },
    draw(id: number, jpeg: string): void {
      const view = shown.get(id)
      if (view) view.picture.src = `data:image/jpeg;base64,${jpeg}`
    },
  }
}
