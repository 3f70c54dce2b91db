import { useCallback, useState, type ReactNode } from 'react'
import type { DataSource } from '../../chat-core/serverScreens/nodes.ts'
import { isRecord, sameValue } from '../../chat-core/values.ts'
import { Middle, Spinner } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import type { NodeProps, ServerScreenContext } from './context.ts'
import { NodePanel } from './NodePanel.tsx'
import styles from './nodes.module.css'
import { useLoaded } from './useLoaded.ts'

type DataScopeProps = NodeProps & { children: (ctx: ServerScreenContext) => ReactNode }

/** Gives what is below a node its data: the node's own, what the server answers, or what came from above. */
export function DataScope({ node, ctx, children }: DataScopeProps) {
  const { data } = node.props
  if (node.dataSource && ctx.runsSources) return <Fetched source={node.dataSource} ctx={ctx}>{children}</Fetched>
  return children(node.dataSource === undefined && isRecord(data) ? { ...ctx, data } : ctx)
}

function Fetched({ source: given, ctx, children }: Omit<DataScopeProps, 'node'> & { source: DataSource }) {
  const { chat } = useStores()
  const adoption = useChat(state => state.adoption)
  const { company } = ctx
  // A page that is drawn anew brings new objects that say the same.
  const [source, setSource] = useState(given)
  if (!sameValue(source, given)) setSource(given)
  const load = useCallback(
    () => chat.getState().client.post(source.endpoint, { client: company, ...source.body }),
    // oxlint-disable-next-line react/exhaustive-deps -- Another account sees other figures.
    [chat, adoption, company, source],
  )
  const answer = useLoaded(load)
  if (!answer) return <Middle><Spinner label="Henter tallene" /></Middle>
  if ('error' in answer) return <NodePanel><p role="alert" className={styles.muted}>Kunne ikke hente tallene.</p></NodePanel>
  return children({ ...ctx, data: answer.value })
}
