/*
 * Shows the person's Slack conversations as a list and, once one is picked, that conversation
 * beside or over it. Everything drawn comes from the slack store. The screen itself keeps the
 * store fresh, while Content goes by the status: still loading, not set up, not connected, or the
 * accounts with their conversations. Pressing a row calls the store's open with the row's id, and
 * the openId that results brings in the conversation view.
 */
import { useEffect, useEffectEvent } from 'react'
import type { SlackConversation } from '../../chat-core/api/slack.ts'
import { SLACK_PLACE, slackTickInterval } from '../../chat-core/slack/slackStore.ts'
import { slackKindLabel, slackKinds, slackTitle } from '../../chat-core/slack/texts.ts'
import {
  EmptyText, ErrorLine, ListScreen, PillButton, Pressable, Row, ScrollArea, SectionHeader, StatusPill, Text, useStill,
} from '../kit/index.ts'
import { useAppActive, useComeBack, useInterval } from '../shell/activity.ts'
import { useReload } from '../shell/reload.ts'
import { SectionTitleBar } from '../shell/TopBar.tsx'
import { useChat, useSlack, useStores } from '../stores.tsx'
import { useToldHere } from '../useToldHere.ts'
import styles from './slack.module.css'
import { SlackConnectPrompt, SlackInfoBlock } from './SlackConnectPrompt.tsx'
import { SlackConversationView } from './SlackConversationView.tsx'

/** What colleagues write in Slack, to be read here. */
export function SlackScreen() {
  const openId = useSlack(state => state.openId)
  // An error of the list goes before one of the status, which shows only while listError is null
  // or undefined.
  const error = useSlack(state => state.listError ?? state.statusError)
  useFreshSlack()
  useToldHere(SLACK_PLACE)
  return (
    <ListScreen
      className={styles.list}
      isCovered={openId !== null}
      list={
        <>
          <SectionTitleBar title="Slack" />
          <ErrorLine inset text={error} />
          <ScrollArea><div className={styles.column}><Content /></div></ScrollArea>
        </>
      }
    >
      {openId !== null && <SlackConversationView />}
    </ListScreen>
  )
}

function useFreshSlack(): void {
  const { slack } = useStores()
  const client = useChat(state => state.client)
  const adoption = useChat(state => state.adoption)
  const isConnected = useSlack(state => state.status?.connected === true)
  const isActive = useAppActive()
  // The status has to come first, since it decides whether there is a list to ask for. It is read
  // again with getState after the wait, because the value this render holds is from before the
  // request.
  const load = async () => {
    const { refreshList, refreshStatus } = slack.getState()
    await refreshStatus()
    if (slack.getState().status?.connected) await refreshList()
  }
  // load is a new function on each draw. As a dependency it would start a request after every
  // draw; as an effect event it leaves client and adoption as the only triggers after mounting.
  const loadNow = useEffectEvent(load)
  useEffect(() => void loadNow(), [client, adoption])

  // The access is allowed in the browser. Whoever comes back from there sees what came of it.
  useComeBack(() => {
    // A missing status also counts as not connected, so coming back tries again after a failed
    // first load.
    if (!isConnected) void load()
  })
  useInterval(isActive && isConnected, slackTickInterval, () => void slack.getState().tick())
  useReload(load)
}

function Content() {
  const status = useSlack(state => state.status)
  const hasFailed = useSlack(state => state.statusError !== null)
  // After a failure nothing is drawn here, because SlackScreen already has the error above the
  // list.
  if (!status) return hasFailed ? null : <EmptyText text="" loading />
  if (!status.configured) {
    return (
      <SlackInfoBlock
        title="Slack er ikke satt opp her"
        text="Denne Zelto-installasjonen er ikke koblet til Slack ennå. Kontakt administratoren din for å få den koblet til; når det er gjort, viser denne siden kanalene kontoen din er med i."
      />
    )
  }
  if (!status.connected) return <SlackConnectPrompt />
  return (
    <>
      <SlackAccountBar />
      <Conversations />
    </>
  )
}

function SlackAccountBar() {
  const { slack } = useStores()
  // The filter stays outside the selector: it makes a new array each time, and the store hook
  // would take that for a change on every read.
  const accounts = useSlack(state => state.status?.accounts)?.filter(({ connected }) => connected) ?? []
  if (accounts.length === 0) return null
  return (
    <div className={styles.accounts}>
      <Row gap="sm">
        <div className={styles.teams}>
          {accounts.map(({ team_id: id, team_name: name }) => <StatusPill key={id} tone="accent" label={name || id || ''} />)}
        </div>
        <PillButton label="Koble fra" tone="danger" onPress={() => void slack.getState().disconnect()} />
      </Row>
      <Text size="meta" tone="muted">Meldingene hentes fra Slack og lagres ikke i Zelto.</Text>
    </div>
  )
}

function Conversations() {
  const conversations = useStill(useSlack(state => state.conversations))
  const isLoading = useSlack(state => state.listLoading)
  if (conversations.length === 0) {
    return <EmptyText loading={isLoading} text="Ingen samtaler ennå. Slack viser bare det kontoen din er med i." />
  }
  // Sections follow the order of slackKinds, and rows keep the order of the store within each. A
  // kind without rows gives false, which React draws as nothing. A new kind must be added to
  // slackKinds before its conversations appear.
  return slackKinds.map(({ kind, group }) => {
    const rows = conversations.filter(one => one.kind === kind)
    return rows.length > 0 && (
      <section key={kind}>
        <SectionHeader label={group} />
        {rows.map(row => <SlackConversationRow key={row.id} conversation={row} />)}
      </section>
    )
  })
}

function SlackConversationRow({ conversation }: { conversation: SlackConversation }) {
  const { slack } = useStores()
  const { id, kind, title, topic } = conversation
  return (
    // The button reaches over the whole row, and the topic is read after its name.
    <div className={styles.row}>
      <Pressable aria-label={`${slackKindLabel(kind)}: ${title ?? ''}`} onPress={() => void slack.getState().open(id)}>
        <Text lines={1} weight="600">{slackTitle(conversation)}</Text>
      </Pressable>
      {topic && <Text lines={1} size="secondary" tone="muted">{topic}</Text>}
    </div>
  )
}
