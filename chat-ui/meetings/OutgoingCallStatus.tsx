import { useStore } from 'zustand'
import { anyRinging, missedCallees, nobodyAnswered, ringStateText } from '../../chat-core/meetings/rings.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { PillButton, Text } from '../kit/index.ts'
import styles from './OutgoingCallStatus.module.css'
import { useMeetingStores } from './stores.tsx'

/** Who is being rung, and what became of it. */
export function OutgoingCallStatus({ code, onFailure }: { code: string; onFailure: (text: string) => void }) {
  const { calls } = useMeetingStores()
  const outgoing = useStore(calls, state => state.outgoing)
  const rings = outgoing?.code === code ? outgoing.rings : []
  const isRinging = anyRinging(rings)
  const isMissed = nobodyAnswered(rings)

  async function ringAgain() {
    await calls.getState().ringAgain()
    const { error } = calls.getState()
    if (error) onFailure(error)
  }
  return (
    // Stays in the page while it is empty, so that changes are read out.
    <div role="status">
      {(isRinging || isMissed) && (
        <div className={styles.panel}>
          <div className={styles.people}>
            <Text as="p" size="label" tone="muted" weight="600">{isRinging ? 'RINGER' : 'INGEN SVAR'}</Text>
            <ul className={styles.rings}>
              {rings.map(({ callee_email: email, callee_name: name, state }) => (
                <li key={email}>
                  {name || displayNameFromEmail(email)}{' '}
                  <Text tone={state === 'declined' ? 'danger' : 'muted'}>{ringStateText(state)}</Text>
                </li>
              ))}
            </ul>
          </div>
          {isMissed && missedCallees(rings).length > 0 && (
            <PillButton icon="call" label="Ring igjen" onPress={() => void ringAgain()} />
          )}
          {isRinging && <PillButton icon="close" label="Legg på" onPress={() => void calls.getState().hangUp()} />}
        </div>
      )}
    </div>
  )
}
