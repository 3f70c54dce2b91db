import { useMemo } from 'react'
import { readNodes } from '../../chat-core/serverScreens/nodes.ts'
import { useHost } from '../host.tsx'
import { ErrorBoundary } from '../kit/index.ts'
import { useChat } from '../stores.tsx'
import { OpenInWebNode } from './leaves.tsx'
import styles from './nodes.module.css'
import { NodeList } from './renderers.tsx'

export type ServerScreenBodyProps = {
  /** A list of nodes, as it came. */
  body: unknown
  /** Whether nodes may fetch figures with the reader's rights: never in what somebody else could have planted. */
  runsSources: boolean
  /** Left out: the selected company. */
  company?: string
  portalHref?: string
  onOpenConversation?: (id: string) => void
}

/** Draws what a server describes, in a page of its own or in an answer of the assistant. */
export function ServerScreenBody({
  body, runsSources, company, portalHref = '', onOpenConversation,
}: ServerScreenBodyProps) {
  const { reportCrash } = useHost()
  const selected = useChat(state => state.company)
  const nodes = useMemo(() => readNodes(body), [body])
  const ctx = { company: company || selected, portalHref, runsSources, onOpenConversation }
  const failure = (
    <div className={styles.page}>
      <p role="alert">Kunne ikke hente siden</p>
      <OpenInWebNode node={{ type: 'fallback', props: {}, children: [] }} ctx={ctx} />
    </div>
  )
  return (
    <ErrorBoundary onError={reportCrash} around={() => failure}>
      <div className={styles.page}><NodeList nodes={nodes} ctx={ctx} /></div>
    </ErrorBoundary>
  )
}
