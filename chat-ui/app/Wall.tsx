import type { ReactNode } from 'react'
import { useHost } from '../host.tsx'
import { ErrorBoundary } from '../kit/index.ts'
import { useStores } from '../stores.tsx'

/** Keeps a crash to the place where it happened: what stands beside it goes on, with every word that was written. */
export function Wall({ children, around }: {
  children: ReactNode
  /** Draws what the crash screen stands in. */
  around?: (crash: ReactNode) => ReactNode
}) {
  const { cache, chat } = useStores()
  const { reportCrash } = useHost()
  const forgetCopies = () => cache.clearChatCache(chat.getState().session)
  return <ErrorBoundary onError={reportCrash} forgetCopies={forgetCopies} around={around}>{children}</ErrorBoundary>
}
