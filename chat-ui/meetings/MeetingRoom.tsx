/*
 * Lays out a meeting: header, notices, stage, a panel beside or below it, the control bar and its
 * menu. What is known about the meeting comes in through props, and what people ask for goes out
 * through callbacks. The component itself keeps the open panel, the place of the menu and the
 * unsent chat text. The control bar and the menu both change the panel through show, which also
 * tells the caller.
 */
import { useState, type Dispatch, type ReactNode, type SetStateAction } from 'react'
import type { LobbyDecision, LobbyGuest } from '../../chat-core/api/meetings.ts'
import type { Captions } from '../../chat-core/meetings/captions.ts'
import type { RoomParticipant } from '../../chat-core/meetings/mediaRoom.ts'
import type { InCallState, ReactionEmoji } from '../../chat-core/meetings/signals.ts'
import { classes, LiveText, PillButton, Text, useWindowSize, type Point } from '../kit/index.ts'
import { CaptionOverlay, TranscriptPanel } from './Captions.tsx'
import { InviteLinksPanel } from './InviteLinksPanel.tsx'
import { focusIdentity, meetingWideMinWidth } from './layout.ts'
import { LobbyPanel } from './LobbyPanel.tsx'
import { MeetingChatPanel } from './MeetingChatPanel.tsx'
import { MeetingControlBar, type MeetingControlBarProps } from './MeetingControlBar.tsx'
import { MeetingMoreMenu, type MenuChoice, type TranscriptState } from './MeetingMoreMenu.tsx'
import styles from './MeetingRoom.module.css'
import { MeetingTheme } from './MeetingTheme.tsx'
import { countText, ParticipantsPanel } from './ParticipantsPanel.tsx'
import type { RenderVideo } from './ParticipantTile.tsx'
import { ReactionToasts } from './ReactionToasts.tsx'
import { RingInPanel } from './RingInPanel.tsx'
import { Stage } from './Stage.tsx'

/**
 * One panel is open at a time. Each name but 'none' has a case in PanelContent.
 */
export type RoomPanel = 'none' | 'chat' | 'people' | 'transcript' | 'invite' | 'ring-in'

/**
 * Extends the actions of the control bar, so the same object can be handed to the bar as it is.
 */
export type RoomActions = MeetingControlBarProps['actions'] & {
  /** Answers whether it was sent. */
  sendChat(text: string): Promise<boolean>
  react(emoji: ReactionEmoji): void
  askToMute(identity: string): void
  /**
   * Reached through the lobby panel, which is drawn for the host alone.
   */
  admitGuest(guestId: string, decision: LobbyDecision): void
  /** Copies the link that everybody may have. */
  invite(): void
  copyInvite(): void
  /** Copies the link of one guest. */
  shareInviteLink(link: string): void
  toggleTranscript(): void
  copyTranscript(text: string): void
}

export type MeetingRoomProps = {
  title: string
  code: string
  isHost: boolean
  /** Myself first. */
  participants: readonly RoomParticipant[]
  /**
   * Tells whether the raised hand is mine, and is what gets pinned when focusIdentity finds
   * nobody.
   */
  localIdentity: string
  /**
   * Holds what the meeting shares, such as layout, pin, hands, chat and reactions. It is read here
   * and never changed; changes are asked for through the callbacks.
   */
  state: InCallState
  captions: Captions
  /**
   * The menu offers the text while this is 'listening' or when captions exist, so what was said
   * can still be opened after captions are switched off.
   */
  transcript: TranscriptState
  lobby: readonly LobbyGuest[]
  /**
   * Microphone and camera come as props, while screen sharing is read from the local participant
   * in the list.
   */
  micEnabled: boolean
  cameraEnabled: boolean
  /** Stands under the header. */
  headerExtra?: ReactNode
  /**
   * With '' the element around it loses its class but stays in the page, so LiveText isn't mounted
   * anew for each message.
   */
  notice: string
  renderVideo: RenderVideo
  actions: RoomActions
  onPruneReactions: (now: number) => void
  /**
   * Isn't called for the 'none' that the room starts with, so a caller that keeps track must start
   * from the same value.
   */
  onPanelChange: (panel: RoomPanel) => void
  /** '' shows everybody alike. */
  onTogglePin: (identity: string) => void
}

/** A lower window has no room for a panel beside the pictures. */
const LOW = 440

/** The whole meeting, drawn from nothing but its inputs. */
export function MeetingRoom(props: MeetingRoomProps) {
  const {
    title, code, isHost, participants, localIdentity, state, captions, transcript, lobby, headerExtra, notice,
    renderVideo, actions, onPruneReactions, onPanelChange, onTogglePin,
  } = props
  const { width, height } = useWindowSize()
  // Decides whether the panel stands beside the stage or below it. Below, it takes 45 % of the
  // window and at most 360 pixels: a height of 700 gives 315, and 900 gives 360.
  const isWide = width >= meetingWideMinWidth
  const [panel, setPanel] = useState<RoomPanel>('none')
  // The point both opens the menu and places it; null means closed.
  const [menu, setMenu] = useState<Point | null>(null)
  // A line that could not be sent comes back, also while the chat is closed.
  const [draft, setDraft] = useState('')

  // The one place that sets the panel. Calling setPanel elsewhere would leave the caller believing
  // in the old one.
  function show(next: RoomPanel) {
    setPanel(next)
    onPanelChange(next)
  }
  // The header gives up its place when a panel is open in a low window. At a height of 439 it is
  // hidden, at 440 it stays.
  const hasLittleRoom = panel !== 'none' && height < LOW
  // In a window that is low and narrow the panel takes the full height. The stage stays mounted
  // behind it but is inert, so focus and presses can't land on what is covered.
  const isAlone = hasLittleRoom && !isWide
  // For the buttons in the control bar: a second press on the same one closes its panel, and a
  // press on another switches straight over.
  const toggle = (wanted: RoomPanel) => show(panel === wanted ? 'none' : wanted)
  // 'layout' and 'captions' return without touching the menu, so it stays open and shows the new
  // value. The other choices close it.
  function choose(choice: MenuChoice) {
    switch (choice) {
      case 'layout':
        // Leaving the grid means pinning somebody: the one focusIdentity finds, or else myself.
        // From the other layout '' takes the pin away.
        return onTogglePin(state.layout === 'grid' ? (focusIdentity(state, participants) ?? localIdentity) : '')
      case 'captions':
        return actions.toggleTranscript()
      case 'copy-link':
        actions.copyInvite()
        return setMenu(null)
      default:
        setMenu(null)
        // The choices left here are also names of panels, and the compiler checks that. A new
        // MenuChoice that isn't one needs a case of its own above. Since this is show and not
        // toggle, choosing the panel that is already open keeps it open.
        return show(choice)
    }
  }
  return (
    <MeetingTheme>
      <header className={styles.header} hidden={hasLittleRoom}>
        <div className={styles.titles}>
          <Text as="h1" size="sectionTitle" weight="600" lines={1}>{title || 'Møte'}</Text>
          <Text as="p" size="meta" tone="muted" lines={1}>{countText(participants.length)} · kode {code}</Text>
        </div>
        <PillButton icon="invite" label="Inviter" onPress={actions.invite} />
      </header>
      {state.recording && <p className={styles.recording} role="status">Møtet blir tatt opp</p>}
      {isHost && <LobbyPanel guests={lobby} onDecide={actions.admitGuest} />}
      {headerExtra}
      <div className={notice ? styles.notice : undefined}><LiveText text={notice} /></div>
      <HandsRead hands={state.hands} participants={participants} />
      <div className={classes(styles.body, isWide && styles.wide)}>
        <main className={styles.stage} inert={isAlone}>
          <Stage {...{ participants, state, renderVideo, onTogglePin }} />
          <div className={styles.over}>
            <ReactionToasts reactions={state.reactions} onPrune={onPruneReactions} />
            <CaptionOverlay captions={captions} lines={isWide ? 3 : 2} />
          </div>
        </main>
        {panel !== 'none' && (
          <aside
            className={classes(styles.panel, isAlone && styles.alone)}
            style={isWide ? undefined : { height: isAlone ? '100%' : Math.min(360, height * 0.45) }}
          >
            <PanelContent key={panel} {...props} {...{ panel, draft, setDraft }} onClose={() => show('none')} />
          </aside>
        )}
      </div>
      <footer>
        <MeetingControlBar
          micEnabled={props.micEnabled}
          cameraEnabled={props.cameraEnabled}
          screenShareEnabled={participants.some(one => one.isLocal && one.sharingScreen)}
          handRaised={state.hands.includes(localIdentity)}
          recording={state.recording}
          chatUnread={state.unread}
          participantCount={participants.length}
          isHost={isHost}
          compact={!isWide}
          actions={actions}
          onOpenChat={() => toggle('chat')}
          onOpenParticipants={() => toggle('people')}
          onOpenMore={setMenu}
        />
      </footer>
      {menu && (
        <MeetingMoreMenu
          at={menu}
          isHost={isHost}
          layout={state.layout}
          transcript={transcript}
          hasTranscript={transcript === 'listening' || captions.length > 0}
          onChoose={choose}
          onClose={() => setMenu(null)}
        />
      )}
    </MeetingTheme>
  )
}

/**
 * Picks the panel and gives it the part of the props it needs. MeetingRoom keys it by name, so a
 * switch mounts it afresh and state inside a panel is lost. That is why the draft is handed in
 * from above.
 */
function PanelContent({ panel, draft, setDraft, onClose, ...props }: MeetingRoomProps & {
  panel: Exclude<RoomPanel, 'none'>
  draft: string
  setDraft: Dispatch<SetStateAction<string>>
  onClose: () => void
}) {
  const { actions, captions, isHost, participants, state, transcript, onTogglePin } = props
  switch (panel) {
    // Sending and reacting go straight to the actions. The draft and its setter are those of
    // MeetingRoom, so a late answer from sendChat can still put a line back after the panel is
    // closed.
    case 'chat':
      return (
        <MeetingChatPanel
          lines={state.chat}
          text={draft}
          setText={setDraft}
          onSend={actions.sendChat}
          onReact={actions.react}
          onClose={onClose}
        />
      )
    case 'people':
      return (
        <ParticipantsPanel
          participants={participants}
          hands={state.hands}
          pinned={state.pinned}
          isHost={isHost}
          onAskToMute={actions.askToMute}
          onPin={onTogglePin}
          onClose={onClose}
        />
      )
    case 'transcript':
      return (
        <TranscriptPanel
          captions={captions}
          isListening={transcript === 'listening'}
          onCopy={actions.copyTranscript}
          onClose={onClose}
        />
      )
    case 'invite':
      return <InviteLinksPanel onShare={actions.shareInviteLink} onClose={onClose} />
    case 'ring-in':
      // Gets the identities of all who are in the meeting, myself included.
      return <RingInPanel present={participants.map(one => one.identity)} onClose={onClose} />
  }
}

/** Tells people who hear the page that somebody wants to speak. */
function HandsRead({ hands, participants }: Pick<InCallState, 'hands'> & Pick<MeetingRoomProps, 'participants'>) {
  // Looks at the last entry in hands: with hands of A and then B, B is read. An empty list gives
  // undefined, which matches nobody, and my own hand isn't read to me.
  const last = participants.find(one => one.identity === hands.at(-1))
  return <LiveText hidden text={last && !last.isLocal ? `${last.name} rekker opp hånda` : ''} />
}
