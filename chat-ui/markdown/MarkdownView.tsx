/*
 * Turns a Markdown text into React elements. The text is parsed into blocks, a switch on the kind
 * picks the element for each block, and blocks that hold running words pass their spans on to be
 * drawn the same way one level down. Code goes to the syntax block, tables draw their cells with
 * the same inline drawing as paragraphs. Nothing here keeps state beyond the parsed blocks.
 */
import { useMemo, type CSSProperties } from 'react'
import {
  parseMarkdownBlocks, type MarkdownBlock, type MarkdownSpan, type MarkdownTable as Table,
} from '../../chat-core/text/markdown.ts'
import { classes } from '../kit/index.ts'
import styles from './MarkdownView.module.css'
import { Link, LinkifiedText } from './MarkupText.tsx'
import { SyntaxCodeBlock } from './SyntaxCodeBlock.tsx'

/** A text from the assistant, the feed or a server's screen. It may be longer with every render, as it comes. */
export function MarkdownView({ text, color }: {
  text: string
  /** That of the text around it when left out. */
  color?: string
}) {
  // Parsed again in full when the text grows, but not when only the colour changes.
  const blocks = useMemo(() => parseMarkdownBlocks(text), [text])
  return (
    <div className={styles.view} style={{ color }}>
      {blocks.map((block, index) => <Block key={index} block={block} />)}
    </div>
  )
}

/**
 * A kind without a case here falls through the switch and draws nothing, so a new kind of block
 * needs its own case.
 */
function Block({ block }: { block: MarkdownBlock }) {
  switch (block.kind) {
    case 'code':
      return <SyntaxCodeBlock code={block.code} language={block.language} />
    // Levels 1 and 2 get the large style, deeper ones share the plain heading style. The exact
    // level is told through aria-level alone.
    case 'heading':
      return (
        <div
          role="heading"
          aria-level={block.level}
          className={classes(styles.heading, block.level <= 2 && styles.large)}
        >
          <MarkdownInline parts={block.inline} />
        </div>
      )
    // An ordered item without an index shows "1."; an unordered one shows • at depth 0 and ◦
    // further in. The depth reaches the stylesheet as a custom property.
    case 'item':
      return (
        <div className={styles.item} style={{ '--depth': block.depth } as CSSProperties}>
          <span>{block.ordered ? `${block.index ?? 1}.` : block.depth > 0 ? '◦' : '•'}</span>
          <div><MarkdownInline parts={block.inline} /></div>
        </div>
      )
    case 'quote':
      return <blockquote className={styles.quote}><MarkdownInline parts={block.inline} /></blockquote>
    case 'table':
      return <MarkdownTable block={block} />
    case 'rule':
      return <hr className={styles.rule} />
    case 'blank':
      return <div className={styles.blank} />
    case 'paragraph':
      return <p><MarkdownInline parts={block.inline} /></p>
  }
}

/** For the text block around it. */
export function MarkdownInline({ parts }: { parts: readonly MarkdownSpan[] }) {
  // Spans have no id, so their place is the key. Text added at the end leaves the earlier places
  // as they were.
  return parts.map((span, index) => <Span key={index} span={span} />)
}

/**
 * Plain text alone is searched for addresses; bold, italic, struck and code spans are shown as
 * they stand.
 */
function Span({ span }: { span: MarkdownSpan }) {
  switch (span.kind) {
    case 'text':
      return <LinkifiedText text={span.text} />
    case 'bold':
      return <strong>{span.text}</strong>
    case 'italic':
      return <em>{span.text}</em>
    case 'strike':
      return <s className={styles.strike}>{span.text}</s>
    case 'code':
      return <code className={styles.code}>{span.text}</code>
    case 'link':
      return <Link url={span.href} className={styles.link}>{span.text}</Link>
  }
}

export function MarkdownTable({ block: { header, align, rows } }: { block: Table }) {
  // Header and body cells share this, so a column lines up throughout. With two alignments given,
  // column 2 finds none and goes left.
  const at = (column: number) => ({ textAlign: align[column] ?? 'left' })
  return (
    <div className={styles.tableBox}>
      <table className={styles.table}>
        <thead>
          <tr>
            {header.map((cell, column) => <th key={column} style={at(column)}><MarkdownInline parts={cell} /></th>)}
          </tr>
        </thead>
        <tbody>
          {rows.map((row, index) => (
            <tr key={index}>
              {row.map((cell, column) => <td key={column} style={at(column)}><MarkdownInline parts={cell} /></td>)}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  )
}
