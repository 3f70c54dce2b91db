/*
 * Draws the invitation to connect Slack, inside a titled block that is exported for other screens
 * too. Pressing the button asks the Slack store for an authorization address and hands it to the
 * app's link opener.
 */
import type { ReactNode } from 'react'
import { PrimaryPillButton, Text } from '../kit/index.ts'
import { useOpenLink } from '../openLink.ts'
import { useStores } from '../stores.tsx'
import styles from './slack.module.css'

/**
 * `children` come below the text, so a caller can add a button or further notes.
 */
export function SlackInfoBlock({ title, text, children }: { title: string; text: string; children?: ReactNode }) {
  return (
    <div className={styles.info}>
      <Text as="h2" size="sectionTitle" weight="600">{title}</Text>
      <Text as="p" tone="muted">{text}</Text>
      {children}
    </div>
  )
}

export function SlackConnectPrompt() {
  const { slack } = useStores()
  const openLink = useOpenLink()
  const connect = async () => {
    // Asked for at the press and not while drawing, so showing the prompt starts no authorization.
    // Without an address nothing is opened.
    const url = await slack.getState().authorizationUrl()
    if (url) await openLink(url)
  }
  return (
    <SlackInfoBlock
      title="Koble til Slack"
      text="Du leser direktemeldinger, grupper og kanaler fra Slack her. Zelto lagrer ingen av meldingene — de hentes fra Slack hver gang du åpner en samtale, og blir liggende hos Slack."
    >
      <Text as="p" size="meta" tone="muted">
        Å svare kommer senere. Denne tilkoblingen ber bare om lesetilgang.
      </Text>
      <div><PrimaryPillButton label="Koble til Slack" onPress={() => void connect()} /></div>
    </SlackInfoBlock>
  )
}
