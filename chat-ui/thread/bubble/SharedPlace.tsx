/*
 * Shows a shared position as a button that opens it in a map, for a fixed place as well as for a
 * live share. The live share is read from the message, and its position goes before the one in the
 * text. While it runs, the clock draws the status anew, and the person who shares gets a button to
 * stop.
 */
import type { Message } from '../../../chat-core/api/types.ts'
import { isLiveNow, liveLocationStatus, parseLiveLocation, stopLiveShare } from '../../../chat-core/chat/liveLocation.ts'
import { mapSearchLink, type Place } from '../../../chat-core/text/place.ts'
import { Icon } from '../../icons/index.ts'
import { IconTile, PillButton, Pressable, Text } from '../../kit/index.ts'
import { useOpenLink } from '../../openLink.ts'
import { useStores } from '../../stores.tsx'
import { useClock } from '../../useToday.ts'
import styles from './shared.module.css'

/** A place on the map: where somebody was, or where they are right now. */
export function SharedPlace({ place, message, mine }: { place: Place; message: Message; mine: boolean }) {
  const { chat } = useStores()
  const openLink = useOpenLink()
  const live = parseLiveLocation(message)
  // The first check goes without a time, since the clock's own value comes from this call. It
  // tells the clock whether there is anything live to follow.
  const now = useClock(live !== null && isLiveNow(live))
  // Checked again with the clock's time, so that title, colour and stop button agree with the
  // status line on the same moment.
  const isLive = live !== null && isLiveNow(live, now)
  const [lat, lon] = live ? [live.latitude, live.longitude] : [place.lat, place.lon]
  const title = isLive ? 'Sanntidsposisjon' : place.label || 'Delt posisjon'
  // A share that has ended keeps its status line here; coordinates are for places that were never
  // live.
  const subtitle = live ? liveLocationStatus(live, now) : coordinates(lat, lon)
  return (
    <div className={styles.shared}>
      <Pressable
        className={styles.row}
        aria-label={`${title}, ${subtitle}`}
        hint="Åpne i kart"
        onPress={() => void openLink(mapSearchLink(lat, lon))}
      >
        <IconTile round icon="place" size={40} tone={mine ? 'brand' : undefined} />
        <span className={styles.words}>
          <Text as="div" lines={2} weight="600" className={styles.title}>{title}</Text>
          <Text as="div" lines={2} size="meta" tone={isLive ? 'accent' : 'muted'} weight={isLive ? '600' : undefined}>
            {subtitle}
          </Text>
        </span>
        <Icon name="external" size={16} />
      </Pressable>
      {isLive && mine && (
        <PillButton
          icon="close"
          label="Stopp deling"
          accessibilityLabel="Stopp deling av posisjon"
          tone="danger"
          onPress={() => void stopLiveShare(chat, message.conversation_id, message.message_seq)}
        />
      )}
    </div>
  )
}

/**
 * The sign turns into a letter: -33.8688 and 151.2093 give "33.8688° S, 151.2093° Ø". Zero counts
 * as N and Ø.
 */
const coordinates = (lat: number, lon: number) =>
  `${Math.abs(lat).toFixed(4)}° ${lat < 0 ? 'S' : 'N'}, ${Math.abs(lon).toFixed(4)}° ${lon < 0 ? 'V' : 'Ø'}`
