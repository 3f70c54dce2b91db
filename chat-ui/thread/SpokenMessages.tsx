import { useEffect, useState } from 'react'
import type { Message } from '../../chat-core/api/types.ts'
import { UNREADABLE_MESSAGE } from '../../chat-core/text/quoting.ts'
import { messagePreviewText } from '../../chat-core/text/markup.ts'
import { LiveText } from '../kit/index.ts'
import { nameOf, usePeople, type People } from '../people/names.ts'
import { useStores } from '../stores.tsx'

/** So many messages are read out whole. Of more, it is only told how many they are. */
const mostRead = 3
/** What comes in one go is told in one go. */
const gatherMs = 400

/** Reads out what others write in the open conversation. Nobody sees it. */
export function SpokenMessages() {
  const { chat } = useStores()
  const people = usePeople()
  const [text, setText] = useState('')
  useEffect(() => {
    let seenTo = newestSeq(chat.getState().thread?.messages)
    let timer: ReturnType<typeof setTimeout> | undefined
    const stop = chat.subscribe(({ thread }, before) => {
      if (thread?.messages === before.thread?.messages) return
      // What was there when the conversation opened isn't new.
      if (!before.thread?.loaded) seenTo = newestSeq(thread?.messages)
      else if (newestSeq(thread?.messages) > seenTo) timer ??= setTimeout(tell, gatherMs)
    })
    function tell() {
      timer = undefined
      const { me, thread } = chat.getState()
      const isNew = (message: Message) => message.message_seq > seenTo
      const added = (thread?.messages ?? []).filter(isNew).filter(row => row.sender_email !== me && !row.deleted)
      seenTo = newestSeq(thread?.messages)
      if (added.length === 0) return
      const next = spokenText(added, people)
      // The same words again are only heard when something has changed.
      setText(last => (last === next ? `${next}\u00a0` : next))
    }
    return () => {
      stop()
      clearTimeout(timer)
    }
  }, [chat, people])
  return <LiveText hidden text={text} />
}

const newestSeq = (messages: readonly Message[] = []) => messages.at(-1)?.message_seq ?? 0

function spokenText(messages: readonly Message[], people: People): string {
  if (messages.length > mostRead) return `${messages.length} uleste meldinger`
  const wordsOf = ({ body, unreadable }: Message) =>
    (unreadable ? UNREADABLE_MESSAGE : messagePreviewText(body) || 'Vedlegg')
  return messages.map(message => `${nameOf(people, message.sender_email)}: ${wordsOf(message)}`).join('\n')
}
