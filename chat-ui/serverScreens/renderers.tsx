/** Which type of node is drawn how, and the nodes that hold others. */
import { useDeferredValue, useState } from 'react'
import { orderBySlot, recordsOf, type ServerScreenNode } from '../../chat-core/serverScreens/nodes.ts'
import { textOf } from '../../chat-core/values.ts'
import { TabStrip, Text } from '../kit/index.ts'
import type { NodeProps, NodeRenderer, ServerScreenContext } from './context.ts'
import { DataScope } from './DataScope.tsx'
import {
  BarListNode, ConversationNode, ListNode, MarkdownNode, OpenInWebNode, RecordDetailNode, StatCard, SummaryCardsNode,
  SummaryChartNode, SummaryTableNode,
} from './leaves.tsx'
import styles from './nodes.module.css'

/** More than a window shows. */
const FIRST_NODES = 12

/**
 * Draws the first 12 nodes at once and the rest in a deferred render. Since every container draws
 * its children through this list, the same holds at each level.
 */
export function NodeList({ nodes, ctx }: { nodes: readonly ServerScreenNode[]; ctx: ServerScreenContext }) {
  // A long page is there at once, and goes on below the window's edge while somebody reads already.
  const count = useDeferredValue(nodes.length, FIRST_NODES)
  // The index keeps keys apart when ids or types repeat. With the type in the key, a node without
  // an id that changes type at the same place starts afresh.
  return nodes.slice(0, count).map((node, index) => (
    <NodeView key={`${node.id ?? node.type}-${index}`} node={node} ctx={ctx} />
  ))
}

/** A type that we don't know leads to the web. */
function NodeView({ node, ctx }: NodeProps) {
  // An own-property check, because the type comes from the server: a plain lookup of 'constructor'
  // would find what the object inherits.
  const Renderer = Object.hasOwn(serverNodeRenderers, node.type) ? serverNodeRenderers[node.type]! : OpenInWebNode
  return <Renderer node={node} ctx={ctx} />
}

/**
 * Hands the context on unchanged, unlike `scope`.
 */
const stack: NodeRenderer = ({ node, ctx }) => (
  <div className={styles.stack}><NodeList nodes={node.children} ctx={ctx} /></div>
)

/**
 * The children are a function, as their context is known only when the data is there. A spinner or
 * a failure thus takes the place of this node's content, and its siblings stay.
 */
const scope = (className?: string): NodeRenderer => ({ node, ctx }) => (
  <DataScope node={node} ctx={ctx}>
    {inner => <div className={className}><NodeList nodes={node.children} ctx={inner} /></div>}
  </DataScope>
)

/**
 * One layout for all the templates. The header is left out when there is neither title nor
 * subtitle, and the children are put in order by their slots first.
 */
const template: NodeRenderer = ({ node, ctx }) => {
  const title = textOf(node.props.title)
  const subtitle = textOf(node.props.subtitle)
  return (
    <div className={styles.page}>
      {(title || subtitle) && (
        <header className={styles.head}>
          {title && <h2 className={styles.templateTitle}>{title}</h2>}
          {subtitle && <Text as="p" size="secondary" tone="muted">{subtitle}</Text>}
        </header>
      )}
      <NodeList nodes={orderBySlot(node.children)} ctx={ctx} />
    </div>
  )
}

/**
 * `stack`, `scope` and `template` must be defined above, since they are read while this object is
 * built. `NodeTabs` may stand below because function declarations are hoisted.
 */
const serverNodeRenderers: Readonly<Record<string, NodeRenderer>> = {
  'page': scope(styles.page),
  'stack': scope(styles.stack),
  'summary': scope(styles.stack),
  'tabs': NodeTabs,
  'tab': stack,
  'grid': stack,
  'section': ({ node, ctx }) => (
    <section className={styles.stack}>
      {textOf(node.props.title) && <h2 className={styles.sectionTitle}>{textOf(node.props.title)}</h2>}
      <NodeList nodes={node.children} ctx={ctx} />
    </section>
  ),
  'template:overview@v1': template,
  'template:list@v1': template,
  'template:detail@v1': template,
  'template:draft@v1': template,
  'template:control@v1': template,
  'markdown': MarkdownNode,
  'stat-row': ({ node, ctx }) => (
    <div className={styles.stats}>
      {recordsOf(node.props.cards).map((card, index) => <StatCard key={index} card={card} data={ctx.data} />)}
    </div>
  ),
  'stat-card': ({ node, ctx }) => <StatCard card={node.props} data={ctx.data} />,
  'list': ListNode,
  'record-detail': RecordDetailNode,
  'summary-table': SummaryTableNode,
  'summary-cards': SummaryCardsNode,
  'summary-chart': SummaryChartNode,
  'bar-list': BarListNode,
  'conversation': ConversationNode,
  'query-table': props => <OpenInWebNode {...props} label="Tabellen åpnes i Zelto" />,
  'feed': props => <OpenInWebNode {...props} label="Åpne Zuriruruz" />,
  'web-view': props => {
    const { title, url } = props.node.props
    // Without a `url` of its own, the node leads to the page's address on the web.
    return <OpenInWebNode {...props} label={textOf(title) || 'Åpne'} address={textOf(url) || props.ctx.portalHref} />
  },
  'fallback': OpenInWebNode,
}

function NodeTabs({ node, ctx }: NodeProps) {
  // Children of other types are not drawn.
  const tabs = node.children.filter(({ type }) => type === 'tab')
  // The position of the tab as a string, since the strip's keys are strings.
  const [chosen, setChosen] = useState('0')
  // A slice gives an empty list, not undefined, if a new body has fewer tabs than the chosen
  // position. The chosen tab has index 0 in its list, so the key on `NodeList` is what keeps state
  // from passing from one tab to the next.
  return tabs.length > 0 && (
    <div className={styles.stack}>
      <TabStrip
        dense
        tabs={tabs.map(({ props }, index) => ({
          key: String(index),
          label: textOf(props.title) || textOf(props.label) || `Fane ${index + 1}`,
        }))}
        value={chosen}
        onChange={setChosen}
      />
      <NodeList key={chosen} nodes={tabs.slice(Number(chosen), Number(chosen) + 1)} ctx={ctx} />
    </div>
  )
}
