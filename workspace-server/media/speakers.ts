import { SpeakerInfo } from '@livekit/protocol'

/** Louder than breath and keys. */
const SPEECH = 0.6

/** Listens to how loud everybody is, and tells now and then who speaks. */
export function createSpeakers() {
  const loudest = new Map<string, number>()
  let speaking = new Set<string>()

  return {
    hear(sid: string, level: number) {
      loudest.set(sid, Math.max(loudest.get(sid) ?? 0, level))
    },
    /** Who has spoken since the last time; in `changes` also stands who has fallen silent. */
    sum(): { speaking: ReadonlySet<string>; changes: SpeakerInfo[] } {
      const before = speaking
      speaking = new Set([...loudest].filter(([, level]) => level > SPEECH).map(([sid]) => sid))
      const changes = [...new Set([...speaking, ...before])].map(
        sid => new SpeakerInfo({ sid, level: loudest.get(sid) ?? 0, active: speaking.has(sid) }),
      )
      loudest.clear()
      return { speaking, changes }
    },
  }
}
