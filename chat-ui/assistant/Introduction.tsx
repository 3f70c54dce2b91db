import type { ReactNode } from 'react'
import { IconTile, Text } from '../kit/index.ts'
import styles from './assistant.module.css'

export const introduction =
  'Spør Nuvra om en ordre, finn svar eller planlegg neste steg.'
  + ' Hun svarer ut fra selskapet du har valgt og det du har tilgang til.'

export function Introduction({ text, children }: { text: string; children?: ReactNode }) {
  return (
    <section className={styles.introduction}>
      <IconTile round icon="nuvra" size={44} iconSize={22} />
      <Text as="h2" size="sectionTitle" weight="700">Fra prat til fremdrift.</Text>
      <Text as="p" tone="muted">{text}</Text>
      {children}
    </section>
  )
}
