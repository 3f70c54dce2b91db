import { useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { isCalling } from '../../../chat-core/assistant/voice/state.ts'
import { voiceTexts } from '../../../chat-core/assistant/voice/words.ts'
import { useDesktopCommand } from '../../shell/desktopCommand.ts'
import { useChat, useStores } from '../../stores.tsx'
import { AssistantPanel } from './AssistantPanel.tsx'

/** Nuvra on every page. `disabled`: a meeting covers the window, and nobody else may listen. */
export function AssistantHost({ disabled }: { disabled: boolean }) {
  const { assistant, voice } = useStores()
  const isSignedIn = useChat(state => state.session !== null)
  const field = useRef<HTMLTextAreaElement>(null)

  useLayoutEffect(() => {
    if (disabled) voice.getState().stop()
  }, [disabled, voice])

  function open() {
    if (disabled) return
    voice.getState().openPanel()
    // One that is open already may have lost the focus to the page.
    field.current?.focus()
  }
  useDesktopCommand(name => {
    if (name === 'voice') open()
  })
  const press = useEffectEvent((event: KeyboardEvent) => {
    const isOurs = event.altKey && (event.metaKey || event.ctrlKey) && (event.key.toLowerCase() === 'h' || event.code === 'KeyH')
    if (!isOurs) return
    event.preventDefault()
    event.stopPropagation()
    open()
  })
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => press(event)
    const onOffline = () => {
      if (isCalling(voice.getState())) voice.getState().stop(voiceTexts.offline)
      assistant.getState().stop()
    }
    window.addEventListener('keydown', onKey, true)
    window.addEventListener('offline', onOffline)
    return () => {
      window.removeEventListener('keydown', onKey, true)
      window.removeEventListener('offline', onOffline)
    }
  }, [assistant, voice])

  return isSignedIn && !disabled && <AssistantPanel field={field} />
}
