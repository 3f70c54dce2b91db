/*
 * Splits code into lines, colours each line's tokens by their kind and shows them in a figure
 * named after the language.
 */
import { tokenizeCodeLine } from '../../chat-core/text/codeTokens.ts'
import styles from './SyntaxCodeBlock.module.css'

/** Code in colours, in the text colour around it. */
export function SyntaxCodeBlock({ code, language = '' }: { code: string; language?: string }) {
  // Splitting takes the line breaks away, so one is put back after each line: "a\nb" is drawn as
  // a, break, b, break.
  return (
    <figure className={styles.block} aria-label={language ? `Kodeblokk, ${language}` : 'Kodeblokk'}>
      {language && <figcaption className={styles.language}>{language}</figcaption>}
      <pre className={styles.code}>
        {code.split('\n').map((line, index) => [
          ...tokenizeCodeLine(line, language).map(({ kind, text }, at) =>
            kind === 'plain' ? text : <span key={`${index}.${at}`} className={styles[kind]}>{text}</span>),
          '\n',
        ])}
      </pre>
    </figure>
  )
}
