/*
 * Shows code in a block that scrolls sideways, under a header that names the language or, without
 * one, counts the lines. The copy button is there only when the host offers `copyText`, and it
 * tells for a moment that the copy succeeded.
 */
import { useEffect, useState } from 'react'
import { useHost } from '../host.tsx'
import { Icon } from '../icons/index.ts'
import { classes, Pressable, ScrollArea } from '../kit/index.ts'
import styles from './CodeBlock.module.css'

export type CodeBlockProps = { code: string; language?: string; caption?: string }

export function CodeBlock({ code, language, caption }: CodeBlockProps) {
  const { copyText } = useHost()
  // A line break at the end counts as one more line: 'a\n' gives 2, and an empty string gives 1.
  const lines = code.split('\n').length
  return (
    <figure>
      <div className={styles.block}>
        <div className={styles.header}>
          {language?.trim().toUpperCase() || `${lines} ${lines === 1 ? 'LINJE' : 'LINJER'}`}
          {copyText && <CopyButton copy={() => copyText(code)} />}
        </div>
        <ScrollArea horizontal className={styles.scroller}>
          <pre className={styles.code}>{code}</pre>
        </ScrollArea>
      </div>
      {caption && <figcaption className={styles.caption}>{caption}</figcaption>}
    </figure>
  )
}

function CopyButton({ copy }: { copy: () => Promise<void> }) {
  /** Counts the presses, so that each has its full time. */
  const [copied, setCopied] = useState(0)
  // A new count clears the old timer and starts another. Copies at 0 and 1000 ms keep the button
  // saying so until 2600 ms, not 1600.
  useEffect(() => {
    if (!copied) return
    const timer = setTimeout(() => setCopied(0), 1600)
    return () => clearTimeout(timer)
  }, [copied])
  const press = async () => {
    await copy()
    setCopied(count => count + 1)
  }
  return (
    <Pressable
      className={classes(styles.copy, copied > 0 && styles.copied)}
      aria-label={copied ? 'Koden er kopiert' : 'Kopier koden'}
      // Without the right to the clipboard, the button simply doesn't say that it copied.
      onPress={() => void press().catch(() => undefined)}
    >
      <Icon name={copied ? 'check' : 'copy'} size={13} />
      {copied ? 'Kopiert' : 'Kopier'}
    </Pressable>
  )
}
