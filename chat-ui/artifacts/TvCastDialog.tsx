/*
 * Lists the screens the page can be cast to and starts or stops a presentation. The cast store
 * holds the session, the targets, the busy device and the error; the dialog loads the targets when
 * it opens and hands each press to `start` or `stop`. It closes itself when that work reports
 * success.
 */
import { useEffect } from 'react'
import { useStore } from 'zustand'
import type { CastTarget } from '../../chat-core/api/artifacts.ts'
import type { OpenArtifact } from '../../chat-core/artifacts/state.ts'
import {
  Column, ErrorLine, PillButton, Pressable, PrimaryPillButton, ScrollArea, Sheet, Spinner, Text,
} from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import styles from './viewer.module.css'

/** Chooses the screen on the wall that shows the page. */
export function TvCastDialog({ item, onClose }: { item: OpenArtifact; onClose: () => void }) {
  const { artifactCast } = useStores()
  const { session, targets, busyId, error } = useStore(artifactCast)
  const company = item.space.company_slug ?? ''
  // `void` makes the effect return undefined; React would otherwise receive the promise where it
  // expects a cleanup function. A change of company loads the targets again.
  useEffect(() => void artifactCast.getState().loadTargets(company), [artifactCast, company])
  const { start, stop } = artifactCast.getState()
  // A false result keeps the dialog open, so the store's error can be read and another screen
  // chosen.
  const closeAfter = async (work: Promise<boolean>) => {
    if (await work) onClose()
  }
  // Targets have three states: missing without an error means still loading and shows the spinner,
  // an empty list gets its own text, and a filled one becomes rows.
  return (
    <Sheet dialog role="dialog" title="Vis på TV" onClose={onClose}>
      <Column gap="md" align="flex-start">
        {session && (
          <>
            <Text as="p" weight="600">Siden står på «{session.deviceName}»</Text>
            <Text as="p" size="secondary" tone="muted">Rull i artifacten, så følger skjermen etter.</Text>
            <PillButton
              label="Stopp presentasjonen"
              disabled={busyId === session.deviceId}
              onPress={() => void closeAfter(stop())}
            />
          </>
        )}
        <Text as="p" size="secondary" tone="muted">
          Parede Zelto-TV-er i selskapet ditt, og din egen private TV. En skjerm som mangler her er ikke godkjent ennå — den
          pares i TV-admin.
        </Text>
        <ErrorLine text={error} />
        {!targets && !error && <div className={styles.asking}><Spinner size={24} /></div>}
        {targets?.length === 0 && <Text as="p" tone="muted">Ingen godkjente skjermer å vise på.</Text>}
        <ScrollArea className={styles.targets}>
          {targets?.map(target => (
            <CastTargetRow
              key={target.device_id}
              target={target}
              isBusy={busyId === target.device_id}
              isCurrent={session?.deviceId === target.device_id}
              onPress={() => void closeAfter(start(item, target))}
            />
          ))}
        </ScrollArea>
      </Column>
    </Sheet>
  )
}

function CastTargetRow({ target, isBusy, isCurrent, onPress }: {
  target: CastTarget
  isBusy: boolean
  isCurrent: boolean
  onPress: () => void
}) {
  const { name, showing } = target
  // The name area and the button do the same thing. The button is taken out of the tab order, so
  // the keyboard meets one stop for each screen. It says «Ta over» when the screen shows something
  // else, and «Vis» when it is free or already current.
  return (
    <div className={styles.target} aria-busy={isBusy}>
      <Pressable className={styles.screenName} aria-label={`Vis på ${name}`} disabled={isBusy} onPress={onPress}>
        <Text as="div" lines={1} weight="500">{name}</Text>
        <Text as="div" lines={1} size="meta" tone="muted">{stateOf(target, isCurrent)}</Text>
      </Pressable>
      {isBusy
        ? <Spinner size={20} />
        : <PrimaryPillButton label={showing && !isCurrent ? 'Ta over' : 'Vis'} tabIndex={-1} onPress={onPress} />}
    </div>
  )
}

/**
 * The order matters: what is on the screen goes before whose screen it is. A private TV in use
 * reads as who shows what, not as «Din private TV». With neither name nor title known, the line
 * becomes "Noen viser «en side»".
 */
function stateOf({ personal, showing }: CastTarget, isCurrent: boolean): string {
  if (isCurrent) return 'Denne siden står her nå'
  if (showing) return `${showing.by || 'Noen'} viser «${showing.title || 'en side'}»`
  return personal ? 'Din private TV' : 'Ledig'
}
