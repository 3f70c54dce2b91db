import type { Appearance } from '../../chat-core/api/types.ts'
import { ChipRow, Pressable } from '../kit/index.ts'
import { useOpenLink } from '../openLink.ts'
import { hasScreen } from '../shell/unbuilt.ts'
import { useStores } from '../stores.tsx'
import styles from './QuickActions.module.css'

type QuickActionsProps = { actions: NonNullable<Appearance['quick_actions']>; onPrompt: (text: string) => void }

/** What the owners of a group have put within reach: a text to begin with, a screen, or a link. */
export function QuickActions({ actions, onPrompt }: QuickActionsProps) {
  const { shell } = useStores()
  const openLink = useOpenLink()
  const offered = actions.filter(({ kind, value }) => kind !== 'screen' || hasScreen(`screen:${value}`))
  function run({ kind, value }: (typeof actions)[number]) {
    if (kind === 'prompt') onPrompt(value)
    else if (kind === 'screen') shell.getState().setTab(`screen:${value}`)
    else void openLink(value)
  }
  return offered.length > 0 && (
    <ChipRow>
      {offered.map(action => (
        <Pressable key={action.label + action.value} className={styles.action} onPress={() => run(action)}>
          {action.label}
        </Pressable>
      ))}
    </ChipRow>
  )
}
