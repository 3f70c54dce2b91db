/** The frame of all cards in answers, and the card that leads somewhere. */
import type { ReactNode } from 'react'
import type { BlockSource } from '../../chat-core/assistant/content.ts'
import { urlHost } from '../../chat-core/assistant/links.ts'
import { CardEyebrow } from '../cards/pieces.tsx'
import { Pressable } from '../kit/index.ts'
import { useOpenLink } from '../openLink.ts'
import styles from './cards.module.css'

/**
 * The title is both the heading and the accessible name. A card that draws its own heading, as
 * `AnswerScreenCard` does, leaves it out.
 */
export function AnswerCardFrame({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <section className={styles.frame} aria-label={title}>
      {title && <h2 className={styles.title}>{title}</h2>}
      {children}
    </section>
  )
}

/**
 * Absent parts are dropped before joining, so no lone separator is left: table "ordre" with
 * filters "2024" gives "Kilde: ordre · 2024". With neither, the text is empty and nothing is
 * drawn.
 */
export function BlockSourceLine({ source }: { source?: BlockSource }) {
  const said = [source?.table, source?.filters].filter(Boolean).join(' · ')
  return said && <p className={styles.small}>Kilde: {said}</p>
}

/**
 * `isForeign` replaces `detail` with the host of the address, so `detail` is read only for links
 * within the workspace.
 */
export function AnswerLinkCard({ eyebrow, title, detail, url, isForeign }: {
  eyebrow: string
  title: string
  detail: string
  url: string
  /** It leaves the workspace, and says where to. */
  isForeign?: boolean
}) {
  const openLink = useOpenLink()
  return (
    <Pressable className={styles.link} role="link" onPress={() => void openLink(url)}>
      <CardEyebrow text={eyebrow} />
      <span className={styles.title}>{title}</span>
      <span className={styles.way}>{isForeign ? `Åpnes hos ${urlHost(url)}` : detail}</span>
    </Pressable>
  )
}
