import type { ReactNode } from 'react'
import type { ServerScreenNode } from '../../chat-core/serverScreens/nodes.ts'

/** What every node is drawn with. */
export type ServerScreenContext = {
  /** Whose page it is. */
  company: string
  /** The same page on the web; '' when nobody knows. */
  portalHref: string
  /** Whether nodes may ask the server for figures, which goes with the reader's rights. */
  runsSources: boolean
  onOpenConversation?: (id: string) => void
  /** From the nearest node above that has data. */
  data?: unknown
}

export type NodeProps = { node: ServerScreenNode; ctx: ServerScreenContext }
export type NodeRenderer = (props: NodeProps) => ReactNode
