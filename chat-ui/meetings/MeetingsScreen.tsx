import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { typedMeetingCode } from '../../chat-core/text/meetingCode.ts'
import { useHost } from '../host.tsx'
import {
  EmptyText, ErrorLine, FloatingButton, PrimaryPillButton, ScrollArea, SectionHeader, TextField, useStill, walkRows,
} from '../kit/index.ts'
import { useOpenLink } from '../openLink.ts'
import { CompanyFilterButton } from '../shell/CompanyFilterButton.tsx'
import { useRecovery, useReload } from '../shell/reload.ts'
import { SectionTitleBar } from '../shell/TopBar.tsx'
import { useChat, useStores } from '../stores.tsx'
import { MeetingListRow } from './MeetingListRow.tsx'
import { MeetingRoomCalendarStrip } from './MeetingRoomCalendarStrip.tsx'
import styles from './MeetingsScreen.module.css'
import { NewMeetingDialog } from './NewMeetingDialog.tsx'

/** The company's meetings and its meeting rooms. Where they are joined is the host's business. */
export function MeetingsScreen() {
  const { meetingDay, meetings } = useStores()
  const { joinMeeting: onJoin = () => {} } = useHost()
  const openLink = useOpenLink()
  const company = useChat(state => state.company)
  const adoption = useChat(state => state.adoption)
  const error = useStore(meetings, state => state.error)
  const hasFailed = useStore(meetings, state => state.failed)
  const [isCreating, setCreating] = useState(false)
  const load = () => Promise.all([meetings.getState().refresh(), meetingDay.getState().refresh()])
  useEffect(() => {
    void meetings.getState().refresh()
    void meetingDay.getState().refresh()
  }, [adoption, company, meetingDay, meetings])
  useReload(load)
  useRecovery(() => meetings.getState().failed, load)

  return (
    <div className={styles.screen}>
      <ScrollArea className={styles.scroller}>
        <div className={styles.column}>
          <SectionTitleBar title="Møter" />
          <CompanyFilterButton mode="home" />
          <JoinByCode onJoin={onJoin} />
          <ErrorLine text={error} onRetry={hasFailed ? () => void load() : undefined} />
          <MeetingRoomCalendarStrip
            onJoin={onJoin}
            onOpenMeet={url => void openLink(url, { key: 'meeting-link', failed: 'Kunne ikke åpne møtelenken.' })}
            onConnect={url => void openLink(url, { key: 'calendar-link', failed: 'Kunne ikke åpne kalenderkoblingen.' })}
          />
          <MeetingList onJoin={onJoin} />
        </div>
      </ScrollArea>
      <FloatingButton icon="video" label="Nytt møte" words="Nytt møte" onPress={() => setCreating(true)} />
      {isCreating && <NewMeetingDialog onJoin={onJoin} onClose={() => setCreating(false)} />}
    </div>
  )
}

function JoinByCode({ onJoin }: { onJoin: (code: string) => void }) {
  const [text, setText] = useState('')
  return (
    <form
      className={styles.join}
      onSubmit={event => {
        event.preventDefault()
        const code = typedMeetingCode(text)
        if (!code) return
        setText('')
        onJoin(code)
      }}
    >
      <TextField
        className={styles.code}
        aria-label="Møtekode"
        placeholder="Skriv inn møtekode"
        autoCapitalize="off"
        autoCorrect="off"
        spellCheck={false}
        value={text}
        onChange={setText}
      />
      <PrimaryPillButton type="submit" label="Bli med" disabled={!text.trim()} />
    </form>
  )
}

function MeetingList({ onJoin }: { onJoin: (code: string) => void }) {
  const { meetings } = useStores()
  const rooms = useStill(useStore(meetings, state => state.rooms))
  const isLoading = useStore(meetings, state => state.loading)
  const hasFailed = useStore(meetings, state => state.failed)
  if (rooms.length === 0) {
    // Nobody knows whether there are none.
    if (hasFailed) return null
    return <EmptyText loading={isLoading} text="Ingen møter ennå. Start et med knappen nederst, eller ring noen fra samtalen deres." />
  }
  const parts = [
    { heading: 'PÅGÅR NÅ', rooms: rooms.filter(room => room.status === 'open') },
    { heading: 'TIDLIGERE', rooms: rooms.filter(room => room.status !== 'open') },
  ]
  return (
    <div onKeyDown={event => walkRows(event, 'li > button')}>
      {parts.map(part => part.rooms.length > 0 && (
        <section key={part.heading}>
          <SectionHeader label={part.heading} />
          <ul className={styles.list}>
            {part.rooms.map(room => (
              <li key={room.room_key ?? room.join_code}><MeetingListRow room={room} onJoin={onJoin} /></li>
            ))}
          </ul>
        </section>
      ))}
    </div>
  )
}
