import { useCallback, useMemo, type KeyboardEvent, type PointerEvent } from 'react'
import { formatDuration } from '../../../chat-core/text/numbers.ts'
import { classes, Pressable } from '../../kit/index.ts'
import { useStores } from '../../stores.tsx'
import type { AttachmentProps } from './AttachmentList.tsx'
import { useAudioPlayer } from './audioPlayer.ts'
import styles from './VoiceMessage.module.css'
import { BARS, waveform } from './waveform.ts'

export function VoiceMessage({ place, attachment, mine }: AttachmentProps) {
  const { attachmentLinks: links } = useStores()
  const { conversationId, messageSeq, index } = place
  const findUrl = useCallback((broken?: string) => {
    if (broken) links.forgetAttachmentUrl(conversationId, messageSeq, index, broken)
    return links.resolveAttachmentUrl(conversationId, messageSeq, index)
  }, [links, conversationId, messageSeq, index])
  const player = useAudioPlayer(findUrl, !attachment.duration_s)
  const bars = useMemo(() => waveform(`${conversationId}:${messageSeq}:${index}`), [conversationId, messageSeq, index])

  const { playing, position, failed } = player
  const duration = player.duration || attachment.duration_s || 0
  const played = duration ? Math.min(1, position / duration) : 0
  const left = playing || position > 0 ? Math.max(0, duration - position) : duration

  const seekTo = ({ clientX, currentTarget }: PointerEvent) => {
    const { left: start, width } = currentTarget.getBoundingClientRect()
    player.seek((clientX - start) / width)
  }
  const seekByKey = (event: KeyboardEvent) => {
    const step = event.key === 'ArrowRight' ? 0.05 : event.key === 'ArrowLeft' ? -0.05 : 0
    if (!step) return
    event.preventDefault()
    player.seek(played + step)
  }
  return (
    <div className={classes(styles.voice, mine && styles.mine)}>
      <Pressable
        className={styles.play}
        aria-label={playing ? 'Pause talemeldingen' : 'Spill av talemeldingen'}
        onPress={player.toggle}
      >
        {playing ? '❚❚' : '▶'}
      </Pressable>
      <div className={styles.track}>
        <div
          className={styles.waveform}
          role="slider"
          tabIndex={0}
          aria-label="Spol i talemeldingen"
          aria-valuemin={0}
          aria-valuemax={Math.round(duration)}
          aria-valuenow={Math.round(position)}
          aria-valuetext={formatDuration(position)}
          onPointerDown={seekTo}
          onKeyDown={seekByKey}
        >
          {bars.map((height, bar) => (
            <span key={bar} className={bar / BARS < played ? styles.played : undefined} style={{ height }} />
          ))}
        </div>
        <div className={styles.time}>
          {failed ? 'Kunne ikke hente talemeldingen' : `${formatDuration(left)}${playing ? ' · spiller' : ''}`}
        </div>
      </div>
    </div>
  )
}
