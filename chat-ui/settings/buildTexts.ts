/** What the app says of itself: its version, its build and newer versions. */
import { formatDateAndClock } from '../../chat-core/text/dates.ts'
import type { BuildInfo, UpdateInfo } from '../../common/records.ts'

const buildToken = ({ shortSha, dirty }: BuildInfo) => (shortSha ? `${shortSha}${dirty ? '-dirty' : ''}` : 'ukjent')

export const versionLine = (info: BuildInfo) =>
  `Versjon ${info.version} · bygg ${buildToken(info)}${info.packaged ? '' : ' · utviklingsbygg'}`

/** A text that is no time stays as it is. */
export const shortDateTime = (text: string) => formatDateAndClock(text) || text

export function buildDetailsText({ version, packaged, sha, dirty, branch, builtAt }: BuildInfo): string {
  return [
    `Zelto Chat ${version}${packaged ? '' : ' (utviklingsbygg)'}`,
    `Commit: ${sha ?? 'ukjent'}${dirty ? ' (med ulagrede endringer)' : ''}`,
    branch && `Gren: ${branch}`,
    `Bygget: ${builtAt ?? 'ukjent'}`,
  ].filter(Boolean).join('\n')
}

export function updateStatusText({ packaged, channel, lastCheck, lastResult }: UpdateInfo): string {
  if (!packaged) return 'Oppdateringer gjelder den installerte appen, ikke et utviklingsbygg.'
  if (!channel) {
    return 'Automatiske oppdateringer er ikke tilgjengelige i denne versjonen — hent den nyeste fra nedlastingssiden.'
  }
  const result = lastResult ? lastResult[0]!.toUpperCase() + lastResult.slice(1) : 'Ikke sjekket ennå'
  return lastCheck ? `${result} · sjekket ${shortDateTime(lastCheck)}` : result
}
