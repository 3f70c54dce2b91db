import { highlightMatches } from '../../chat-core/text/highlight.ts'
import styles from './rows.module.css'

/** A text in which the words of a search stand out. */
export function Highlighted({ text, query }: { text: string; query: string }) {
  return highlightMatches(text, query).map((run, index) =>
    // Runs have nothing but their place.
    // oxlint-disable-next-line react/no-array-index-key
    run.hit ? <mark key={index} className={styles.hit}>{run.text}</mark> : run.text)
}
