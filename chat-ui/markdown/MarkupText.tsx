/*
 * Draws message markup, and holds the link components that the Markdown view uses too. A message
 * is cut into tokens, and each becomes a bare string or an inline element, without a wrapper, so
 * that the words flow in the block around them. Links, whether from markup or found in plain text,
 * end in the same component, which hands the address to the host's way of opening it.
 */
import { memo, useMemo, useState, type MouseEvent } from 'react'
import { linkify } from '../../chat-core/text/links.ts'
import { tokenizeInlineMarkup, type InlineToken } from '../../chat-core/text/markup.ts'
import { useOpenLink } from '../openLink.ts'
import { nameOf, usePeople } from '../people/names.ts'
import styles from './MarkupText.module.css'

/** A message's words with their markup, for the text block around it. */
export const MarkupText = memo(function MarkupText({ text }: { text: string }) {
  const tokens = useMemo(() => tokenizeInlineMarkup(text), [text])
  return tokens.map((token, index) => <Token key={index} token={token} />)
})

function Token({ token }: { token: InlineToken }) {
  // Asked for before the switch, since a hook must run in the same order at each render, whatever
  // the token's kind.
  const people = usePeople()
  switch (token.kind) {
    case 'text':
      return token.text
    case 'bold':
      return <strong>{token.text}</strong>
    case 'italic':
      return <em>{token.text}</em>
    case 'strike':
      return <s>{token.text}</s>
    case 'code':
      return <code className={styles.code}>{token.text}</code>
    case 'spoiler':
      return <Spoiler text={token.text} />
    case 'link':
      return <Link url={token.url}>{token.text}</Link>
    case 'mention':
      return <span className={styles.mention}>@{nameOf(people, token.email)}</span>
  }
}

function Spoiler({ text }: { text: string }) {
  // Goes one way: once shown, the words stay plain text until the component is unmounted.
  const [isShown, setIsShown] = useState(false)
  if (isShown) return text
  const show = () => setIsShown(true)
  // No button, since that would not break over lines with the words around it.
  return (
    <span
      className={styles.spoiler}
      role="button"
      tabIndex={0}
      aria-label="Skjult tekst, trykk for å vise"
      onClick={show}
      onKeyDown={event => {
        // A span with the role of a button gets no key handling from the browser. Other keys, such
        // as Tab, must pass untouched.
        if (event.key !== 'Enter' && event.key !== ' ') return
        // Space would otherwise scroll the page.
        event.preventDefault()
        show()
      }}
    >
      {text}
    </span>
  )
}

type LinkProps = { url: string; label?: string; className?: string; children: string }

/** A link that never takes the page itself anywhere. */
export function Link({ url, label, className, children }: LinkProps) {
  const openLink = useOpenLink()
  // Serves the plain click and the middle one (button 1). A right click (button 2) is let through,
  // so the browser's menu still works on the real href.
  const open = (event: MouseEvent) => {
    event.preventDefault()
    void openLink(url)
  }
  return (
    <a
      className={className}
      href={url}
      target="_blank"
      rel="noreferrer"
      aria-label={label}
      onClick={open}
      onAuxClick={event => event.button === 1 && open(event)}
    >
      {children}
    </a>
  )
}

/** Plain text from outside, with links to press; those to a code host by their short names. */
export function LinkifiedText({ text }: { text: string }) {
  return linkify(text).map(({ text: part, url, label }, index) => {
    if (!url) return part
    if (!label) return <Link key={index} url={url}>{part}</Link>
    // The hyphens shown are non-breaking, so that a short name is not split at the end of a line.
    // The spoken label keeps the ordinary ones.
    return (
      <Link key={index} url={url} className={styles.reference} label={`${label} på GitHub`}>
        {label.replaceAll('-', '\u2011')}
      </Link>
    )
  })
}
