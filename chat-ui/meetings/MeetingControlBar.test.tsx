// @vitest-environment happy-dom
import { act, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import { pressOnce } from '../../common/pressOnce.ts'
import { MeetingControlBar } from './MeetingControlBar.tsx'

// React expects this flag wherever act is used.
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

const nothing = () => {}

/**
 * Keeps the two switches in real state, so that labels and attributes change between the presses
 * as they would in a meeting.
 */
function Bar({ isOn }: { isOn: boolean }) {
  const [micEnabled, setMic] = useState(isOn)
  const [cameraEnabled, setCamera] = useState(isOn)
  const actions = {
    toggleMic: () => setMic(!micEnabled),
    toggleCamera: () => setCamera(!cameraEnabled),
    toggleScreenShare: nothing, toggleHand: nothing, leave: nothing, end: nothing,
  }
  return (
    <MeetingControlBar
      {...{ micEnabled, cameraEnabled, actions }}
      screenShareEnabled={false} handRaised={false} recording={false} isHost compact={false}
      chatUnread={0} participantCount={2}
      onOpenChat={nothing} onOpenParticipants={nothing} onOpenMore={nothing}
    />
  )
}

test('a double click always ends with the microphone and the camera off', async () => {
  pressOnce()
  const page = document.body.appendChild(document.createElement('div'))
  // Starting on, the first press switches off and the second must be held back. Starting off, the
  // first switches on and the second must get through. Both end off.
  for (const isOn of [true, false]) {
    const root = createRoot(page)
    await act(async () => root.render(<Bar isOn={isOn} />))
    // Relies on the microphone and the camera being the first two buttons of the bar.
    const [microphone, camera] = page.querySelectorAll('button')
    for (const button of [microphone!, camera!]) {
      // The browser counts the clicks of a series in detail, so 1 and then 2 make a double click.
      for (const detail of [1, 2]) {
        for (const type of ['mousedown', 'click']) {
          // Each event has its own act, so the bar is drawn again before the next event meets the
          // button.
          await act(async () => button.dispatchEvent(new MouseEvent(type, { detail, bubbles: true, cancelable: true })))
        }
      }
    }
    // These labels offer to switch on, which means that both are off.
    expect([microphone!, camera!].map(button => button.getAttribute('aria-label'))).toEqual(['Slå på', 'Kamera på'])
    await act(async () => root.unmount())
  }
})
