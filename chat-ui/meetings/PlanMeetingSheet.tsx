import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import type { MeetingMode } from '../../chat-core/api/meetingCalendar.ts'
import { findRow } from '../../chat-core/chat/rows.ts'
import { chosenMeetingRoom } from '../../chat-core/meetings/meetingDayStore.ts'
import { meetingCompany, planMeeting } from '../../chat-core/meetings/planning.ts'
import { quickStartTimes } from '../../chat-core/meetings/startTimes.ts'
import type { OverlayProps } from '../../chat-core/shell/shell.ts'
import { ErrorLine, FilterChip, LabeledChipGroup, PrimaryPillButton, Sheet, Text, TextField } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import { useGuardedRun } from '../useGuardedRun.ts'
import { useMinute } from '../useToday.ts'
import styles from './PlanMeetingSheet.module.css'

const durations = [15, 30, 45, 60].map(minutes => ({ key: minutes, label: `${minutes} min` }))
const modes: readonly { key: MeetingMode; label: string }[] = [
  { key: 'nuvra', label: 'Nuvra Møte' },
  { key: 'meet', label: 'Google Meet' },
  { key: 'none', label: 'Bare tid' },
]

/** Books a meeting for a group. Everything is chosen already, so that one press is enough. */
export function PlanMeetingSheet({ conversation: ref, onClose }: OverlayProps<'planMeeting'>) {
  const { chat, meetingDay, notices } = useStores()
  const [title, setTitle] = useState(() => {
    const row = findRow(chat.getState().conversations, ref)
    return row?.display_title || row?.title || 'Samtale'
  })
  const [startKey, setStartKey] = useState('')
  const [durationMin, setDuration] = useState(30)
  const [mode, setMode] = useState<MeetingMode>('nuvra')
  const { busy, error, run } = useGuardedRun('Kunne ikke booke møtet')
  const company = meetingCompany(chat, ref)
  const room = useStore(meetingDay, state => (state.company === company ? chosenMeetingRoom(state) : undefined))
  useEffect(() => void meetingDay.getState().refresh(company), [company, meetingDay])

  // The clock goes on while the sheet is open. Where a choice has run out, the first one shows in its place.
  const starts = quickStartTimes(useMinute(), startKey)
  const start = starts.find(({ key }) => key === startKey) ?? starts[0]!
  const close = () => {
    if (!busy) onClose()
  }
  const book = () => {
    if (!title.trim()) return
    void run(async isCurrent => {
      await planMeeting({ chat, meetingDay, notices }, ref, { title: title.trim(), start: start.at, durationMin, mode })
      // Another account may plan a meeting of its own by then.
      if (isCurrent()) onClose()
    })
  }
  return (
    <Sheet role="dialog" title="Planlegg møte" accessibilityLabel="Planlegg et møte for denne samtalen" onClose={close}>
      <form
        className={styles.form}
        onSubmit={event => {
          event.preventDefault()
          book()
        }}
      >
        <TextField
          aria-label="Tittel på møtet"
          placeholder="Hva handler møtet om?"
          autoFocus
          value={title}
          onChange={setTitle}
        />
        <Choice label="Når" options={starts} value={start.key} onChange={setStartKey} />
        <Choice label="Hvor lenge" options={durations} value={durationMin} onChange={setDuration} />
        <Choice label="Møteform" options={modes} value={mode} onChange={setMode} />
        {room?.display_name && <Text as="p" size="secondary" tone="muted">Bookes i {room.display_name}.</Text>}
        <ErrorLine text={error} />
        <PrimaryPillButton
          type="submit"
          className={styles.book}
          label={busy ? 'Booker…' : 'Book møtet'}
          aria-label="Book møtet"
          disabled={busy || !title.trim()}
        />
      </form>
    </Sheet>
  )
}

function Choice<Key extends string | number>({ label, options, value, onChange }: {
  label: string
  options: readonly { key: Key; label: string }[]
  value: Key
  onChange: (key: Key) => void
}) {
  return (
    <LabeledChipGroup label={label}>
      {options.map(({ key, label: name }) => (
        <FilterChip key={key} label={name} selected={key === value} onPress={() => onChange(key)} />
      ))}
    </LabeledChipGroup>
  )
}
