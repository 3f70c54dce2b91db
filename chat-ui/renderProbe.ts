declare global {
  interface Window {
    /** A measurement puts this here to count what is drawn. */
    __zeltoRenderProbe?: (component: string) => void
  }
}

export function renderProbe(component: string): void {
  window.__zeltoRenderProbe?.(component)
}
