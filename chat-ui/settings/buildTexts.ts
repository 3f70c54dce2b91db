/** What the app says of itself: its version, its build and newer versions. */
import type { BuildInfo, UpdateInfo } from '../../common/records.ts'

const buildToken = ({ shortSha, dirty }: BuildInfo) => (shortSha ? `${shortSha}${dirty ? '-dirty' : ''}` : 'ukjent')

export const versionLine = (info: BuildInfo) =>
  `Versjon ${info.version} · bygg ${buildToken(info)}${info.packaged ? '' : ' · utviklingsbygg'}`

const shortFormat = new Intl.DateTimeFormat('nb-NO', { dateStyle: 'short', timeStyle: 'short' })

/** A text that is no time stays as it is. */
export function shortDateTime(text: string): string {
  const date = new Date(text)
  return Number.isNaN(date.getTime()) ? text : shortFormat.format(date)
}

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
