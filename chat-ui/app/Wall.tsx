import type { ReactNode } from 'react'
import { useHost } from '../host.tsx'
import { ErrorBoundary } from '../kit/index.ts'

/** Keeps a crash to the place where it happened: what stands beside it goes on, with every word that was written. */
export function Wall({ children, around }: {
  children: ReactNode
  /** Draws what the crash screen stands in. */
  around?: (crash: ReactNode) => ReactNode
}) {
  const { reportCrash } = useHost()
  return <ErrorBoundary onError={reportCrash} around={around}>{children}</ErrorBoundary>
}
