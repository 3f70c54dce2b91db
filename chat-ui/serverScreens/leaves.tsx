/** The nodes that show something themselves. */
import {
  nodeEmptyText, nodeTitle, readDataPath, recordsOf, rowsAtPath, webAddress, type Fields,
} from '../../chat-core/serverScreens/nodes.ts'
import { chartPoints, formatValue, labelOf, numberOf } from '../../chat-core/serverScreens/values.ts'
import { textOf } from '../../chat-core/values.ts'
import { CardChart } from '../cards/CardChart.tsx'
import { CardTable } from '../cards/pieces.tsx'
import { Icon } from '../icons/index.ts'
import { classes, Pressable, Text } from '../kit/index.ts'
import { MarkdownView } from '../markdown/MarkdownView.tsx'
import { useOpenLink } from '../openLink.ts'
import { useChat } from '../stores.tsx'
import type { NodeProps } from './context.ts'
import { NodePanel } from './NodePanel.tsx'
import styles from './nodes.module.css'

/**
 * `text` wins over `content`, which is read only when `text` gives nothing.
 */
export function MarkdownNode({ node: { props } }: NodeProps) {
  return (
    <NodePanel title={textOf(props.title)}>
      <MarkdownView text={textOf(props.text) || textOf(props.content)} />
    </NodePanel>
  )
}

/**
 * A `value` on the card itself wins, even 0 or an empty string; only null or a missing one sends
 * us to `path` in the data. With data { driving: 70 } and the path 'driving', the card shows 70.
 */
export function StatCard({ card, data }: { card: Fields; data: unknown }) {
  const value = card.value ?? readDataPath(data, card.path)
  // Turns a missing delta into null, so that one check hides both. A delta of 0 is still shown.
  const delta = readDataPath(data, card.deltaPath) ?? null
  const hint = textOf(card.hint)
  return (
    <div className={styles.stat}>
      <Text as="div" size="meta" tone="muted">{textOf(card.label)}</Text>
      <div className={styles.figure}>
        {formatValue(value, card.format, card.decimals)}
        {delta !== null && <span className={styles.delta}>{formatValue(delta, 'percent')}</span>}
      </div>
      {hint && <div className={styles.hint}>{hint}</div>}
    </div>
  )
}

/**
 * Items that the node brings itself win over the data from above, even when that list is empty.
 * Without a numeric `limit` the first 20 are shown. A negative one counts as 0, since `slice`
 * would otherwise count from the end, and then the empty text is shown.
 */
export function ListNode({ node, ctx }: NodeProps) {
  const { items: given, path, limit, labelKey, valueKey } = node.props
  const items = Array.isArray(given) ? recordsOf(given) : rowsAtPath(ctx.data, path)
  return (
    <NodePanel title={textOf(node.props.title)}>
      <Pairs
        emptyText={nodeEmptyText(node)}
        pairs={items.slice(0, typeof limit === 'number' ? Math.max(limit, 0) : 20).map(item => ({
          label: labelOf(item[textOf(labelKey) || 'label'] ?? item.title ?? item.name),
          value: formatValue(item[textOf(valueKey) || 'value']),
        }))}
      />
    </NodePanel>
  )
}

/**
 * Each field is settled alone: its own `value` first, else what its `path` finds in the data from
 * above. So fixed and fetched fields can stand in one record.
 */
export function RecordDetailNode({ node, ctx }: NodeProps) {
  return (
    <NodePanel title={textOf(node.props.title)}>
      <Pairs
        emptyText={nodeEmptyText(node)}
        pairs={recordsOf(node.props.fields).map(({ label, value, path, format }) => ({
          label: labelOf(label),
          value: formatValue(value ?? readDataPath(ctx.data, path), format),
        }))}
      />
    </NodePanel>
  )
}

/**
 * Shared by the list and the record detail. The index is the key because labels come from the
 * server and may be equal.
 */
function Pairs({ pairs, emptyText }: { pairs: readonly { label: string; value: string }[]; emptyText: string }) {
  if (pairs.length === 0) return <Empty text={emptyText} />
  return (
    <dl className={styles.rows}>
      {pairs.map(({ label, value }, index) => (
        <div key={index} className={styles.pair}>
          <dt>{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  )
}

const Empty = ({ text }: { text: string }) => <p className={styles.muted}>{text}</p>

const summaryTableMaxColumns = 3
const summaryTableMaxRows = 10

/**
 * Shows a corner of a table, at most 3 columns and 10 rows, and tells in the caption how much more
 * there is. The empty text comes when there are no rows, and also when no column can be used.
 */
export function SummaryTableNode({ node, ctx }: NodeProps) {
  // Columns without a string key go before anything is counted, so the caption doesn't promise
  // them.
  const columns = recordsOf(node.props.columns).filter(({ key }) => typeof key === 'string')
  const shown = columns.slice(0, summaryTableMaxColumns)
  const rows = rowsAtPath(ctx.data, node.props.path)
  // Only counts above zero are told. 12 rows and 5 columns leave 2 and 2, which reads "2 rader til
  // · 2 kolonner til i Zelto"; 10 rows and 3 columns leave no caption.
  const hidden = [
    [rows.length - summaryTableMaxRows, 'rader'] as const,
    [columns.length - summaryTableMaxColumns, 'kolonner'] as const,
  ].filter(([count]) => count > 0)
  return (
    <NodePanel title={nodeTitle(node)}>
      {rows.length > 0 && shown.length > 0 ? (
        <CardTable
          isEven
          columns={shown.map(({ key, header }, index) => ({
            label: textOf(header) || textOf(key),
            ...(index > 0 && { align: 'end' }),
          }))}
          rows={rows.slice(0, summaryTableMaxRows).map(row =>
            shown.map(({ key, format }) => ({ text: formatValue(row[textOf(key)], format) })))}
          caption={hidden.length > 0 ? `${hidden.map(([count, what]) => `${count} ${what} til`).join(' · ')} i Zelto` : ''}
        />
      ) : <Empty text={nodeEmptyText(node)} />}
    </NodePanel>
  )
}

/**
 * Shows 20 cards unless `limit` says otherwise, and never more than 50. The second line is drawn
 * only when the node names a `subtitleKey`; the title falls back to the key 'title'.
 */
export function SummaryCardsNode({ node, ctx }: NodeProps) {
  const { path, limit, titleKey, subtitleKey } = node.props
  const rows = rowsAtPath(ctx.data, path).slice(0, within(limit, 20, 50))
  return (
    <NodePanel title={nodeTitle(node)}>
      {rows.length === 0 && <Empty text={nodeEmptyText(node)} />}
      <ul className={styles.rows}>
        {rows.map((row, index) => (
          <li key={index}>
            <Text as="div" size="secondary" weight="600" lines={1}>{formatValue(row[textOf(titleKey) || 'title'])}</Text>
            {textOf(subtitleKey) && (
              <Text as="div" size="meta" tone="muted" lines={2}>{formatValue(row[textOf(subtitleKey)])}</Text>
            )}
          </li>
        ))}
      </ul>
    </NodePanel>
  )
}

/**
 * An area is drawn as a line, and any kind other than those two as bars.
 */
export function SummaryChartNode({ node, ctx }: NodeProps) {
  const { points, series } = chartPoints(node, ctx.data)
  // One series is drawn and the caption counts the rest: 3 series give "2 serier til i Zelto".
  // With one or none this is 0 or -1, and there is no caption.
  const others = series - 1
  return (
    <NodePanel title={nodeTitle(node)}>
      {points.length === 0 ? <Empty text={nodeEmptyText(node)} /> : (
        <CardChart
          form={node.props.kind === 'line' || node.props.kind === 'area' ? 'line' : 'bars'}
          points={points}
          caption={others > 0 ? `${others} ${others === 1 ? 'serie' : 'serier'} til i Zelto` : undefined}
        />
      )}
    </NodePanel>
  )
}

/**
 * Rows whose value is no number count as 0, so they keep their place in the list with an empty
 * bar. The limit is 8 unless given, and at most 20.
 */
export function BarListNode({ node, ctx }: NodeProps) {
  const { path, limit, labelKey, valueKey, format } = node.props
  const rows = rowsAtPath(ctx.data, path).slice(0, within(limit, 8, 20)).map(row => ({
    label: labelOf(row[textOf(labelKey) || 'label']),
    value: numberOf(row[textOf(valueKey) || 'value']) || 0,
  }))
  // The largest value fills the track: 40 and 10 become 100% and 25%. The 1 keeps us from dividing
  // by zero when all values are 0 or there are no rows; it also means that 0.5 as the largest
  // fills only half. Negative values get no bar, but their figure is still written.
  const scale = Math.max(1, ...rows.map(({ value }) => value))
  return (
    <NodePanel title={nodeTitle(node)}>
      {rows.length === 0 && <Empty text={nodeEmptyText(node)} />}
      <ul className={styles.bars}>
        {rows.map(({ label, value }, index) => (
          <li key={index}>
            <div className={styles.pair}>
              <span>{label}</span>
              <span>{formatValue(value, format)}</span>
            </div>
            <div className={styles.track}>
              <div className={styles.bar} style={{ width: `${Math.round((Math.max(value, 0) / scale) * 100)}%` }} />
            </div>
          </li>
        ))}
      </ul>
    </NodePanel>
  )
}

/** A node's `limit`, which can't go beyond what reads well. */
const within = (limit: unknown, usual: number, most: number) =>
  Math.min(Math.max(typeof limit === 'number' ? limit : usual, 1), most)

/**
 * Can't be pressed without an id, or where the context has no `onOpenConversation`, which is
 * optional.
 */
export function ConversationNode({ node: { props }, ctx: { onOpenConversation } }: NodeProps) {
  const id = labelOf(props.conversation_id)
  return (
    <Pressable className={styles.way} disabled={!id || !onOpenConversation} onPress={() => onOpenConversation?.(id)}>
      <Icon name="chats" size={20} />
      <span className={styles.words}>
        <Text as="div" weight="600">{textOf(props.title) || 'Samtale'}</Text>
        <Text as="div" size="meta" tone="muted">{textOf(props.hint) || 'Åpne samtalen'}</Text>
      </span>
    </Pressable>
  )
}

/** Leads to the browser for what can't be drawn here. `label` and `address` belong to some types. */
export function OpenInWebNode({ node: { props }, ctx, label, address }: NodeProps & { label?: string; address?: unknown }) {
  // Hooks run before anything is decided, so a node without a target still draws, only disabled.
  const openLink = useOpenLink()
  const baseUrl = useChat(state => state.session?.baseUrl ?? '')
  // Without a session there is no base to resolve against, so nothing can be opened. Else the
  // node's own address and href are offered together with the address of the whole page.
  const target = baseUrl ? webAddress(baseUrl, address, props.href, ctx.portalHref) : null
  const original = textOf(props.original_type)
  // The host is named when the target has one, so the reader sees where the link leads before
  // pressing. Else the text names the type that couldn't be drawn, if the node tells it.
  const where = target?.host ? `Åpnes hos ${target.host}`
    : original ? `«${original}» vises i nettleseren` : 'Denne delen vises i nettleseren'
  return (
    <Pressable
      className={classes(styles.way, styles.outside)}
      role="link"
      disabled={!target}
      onPress={() => target && void openLink(target.href)}
    >
      <Icon name="external" size={20} />
      <span className={styles.words}>
        <Text as="div" weight="600">{label || textOf(props.title) || 'Åpne i Zelto'}</Text>
        <Text as="div" size="meta" tone="muted">{where}</Text>
      </span>
    </Pressable>
  )
}
