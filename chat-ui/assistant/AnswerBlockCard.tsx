/*
 * Turns a block of an answer into a card, choosing by `type`. Figures and access requests are put
 * together on the spot, while charts and tables have their own components, since they remember
 * derived values with hooks, which can't be called inside a branch. Title and source line use the
 * same pieces as other answer cards.
 */
import { useMemo } from 'react'
import { chartBlockToSpec, type UiBlock } from '../../chat-core/assistant/content.ts'
import { formatCellValue } from '../../chat-core/assistant/figures.ts'
import { credentialLink } from '../../chat-core/assistant/links.ts'
import { CardFactTiles } from '../cards/pieces.tsx'
import { AnswerCardFrame, AnswerLinkCard, BlockSourceLine } from './AnswerCard.tsx'
import { AnswerChartCard } from './AnswerChartCard.tsx'
import styles from './cards.module.css'
import { DataTable } from './DataTable.tsx'

/** What the server describes for any of its clients. */
export function AnswerBlockCard({ block, baseUrl }: { block: UiBlock; baseUrl: string }) {
  switch (block.type) {
    case 'kpi':
      return (
        <AnswerCardFrame title={block.title}>
          <CardFactTiles items={block.items} />
          <BlockSourceLine source={block.source} />
        </AnswerCardFrame>
      )
    case 'chart':
      return <ChartBlock block={block} />
    case 'credential_request':
      // Nothing is approved here: the card only leads to the request's own page, with an address
      // made from `requestId`.
      return (
        <AnswerLinkCard
          eyebrow="Tilgang"
          title="Nuvra ber om en tilgang"
          detail="Godkjenn eller avslå i Zelto"
          url={credentialLink(baseUrl, block.requestId)}
        />
      )
    case 'table':
      return <TableBlock block={block} />
  }
}

function ChartBlock({ block }: { block: Extract<UiBlock, { type: 'chart' }> }) {
  // No card appears when the block gives no usable spec. The memo also keeps the spec the same
  // object, on which the memo in `AnswerChartCard` depends.
  const spec = useMemo(() => chartBlockToSpec(block), [block])
  return spec && <AnswerChartCard spec={spec} />
}

function TableBlock({ block: { columns, rows, source, title, total } }: { block: Extract<UiBlock, { type: 'table' }> }) {
  // Cells are picked by column key, so the columns decide the order, and fields of a row without a
  // column are dropped. A missing cell is formatted as null.
  const texts = useMemo(
    () => rows.map(row => columns.map(({ format, key }) => formatCellValue(row[key] ?? null, format))),
    [columns, rows],
  )
  // Money and numbers that are set to 'left' are moved to the right, so their digits line up;
  // another alignment is kept as given.
  const isNumber = (format: string) => format === 'money' || format === 'number'
  return (
    <AnswerCardFrame title={title}>
      <DataTable
        label={title}
        titles={columns.map(({ label }) => label)}
        rows={texts}
        align={columns.map(({ align, format }) => (align === 'left' && isNumber(format) ? 'right' : align))}
      />
      <p className={styles.small}>{countText(rows.length, total ?? rows.length)}</p>
      <BlockSourceLine source={source} />
    </AnswerCardFrame>
  )
}

/**
 * With 50 rows shown of 120 it says "50 av 120 rader". A total that is equal or lower is ignored:
 * one row gives "1 rad", none gives "0 rader".
 */
function countText(shown: number, total: number): string {
  if (total > shown) return `${shown} av ${total} rader`
  return shown === 1 ? '1 rad' : `${shown} rader`
}
