/*
 * Shows which build is running and whether there is an update, with buttons to check again and to
 * copy the details. The host supplies everything through optional functions: a button is drawn
 * only when its function exists, and nothing at all is drawn until the build is known. Checking
 * and copying share one message line, so the latest outcome replaces the one before.
 */
import { useEffect, useState } from 'react'
import type { BuildInfo, UpdateInfo } from '../../common/records.ts'
import { useHost } from '../host.tsx'
import { Pressable } from '../kit/index.ts'
import styles from './AboutPanel.module.css'
import { buildDetailsText, shortDateTime, updateStatusText, versionLine } from './buildTexts.ts'

export function AboutPanel() {
  const { buildInfo, updates, copyText } = useHost()
  const [build, setBuild] = useState<BuildInfo | null>(null)
  const [update, setUpdate] = useState<UpdateInfo | null>(null)
  const [checking, setChecking] = useState(false)
  const [message, setMessage] = useState('')
  useEffect(() => {
    // A failure is only logged; without a build the panel stays empty.
    const missing = (error: unknown) => console.warn('The desktop does not tell of its build', error)
    buildInfo?.().then(setBuild, missing)
    updates?.(false).then(setUpdate, missing)
  }, [buildInfo, updates])
  // Must stand below the hooks, which have to run in every render.
  if (!build) return null

  async function check() {
    setChecking(true)
    setMessage('')
    try {
      // The button that calls this is drawn only when `updates` exists. If the check fails, the
      // earlier status stays.
      setUpdate(await updates!(true))
    } catch {
      setMessage('Kunne ikke se etter oppdateringer. Prøv igjen.')
    } finally {
      setChecking(false)
    }
  }
  const copy = () =>
    copyText?.(buildDetailsText(build)).then(
      () => setMessage('Byggdetaljer kopiert.'),
      () => setMessage('Kunne ikke kopiere. Prøv igjen.'),
    )
  return (
    <div className={styles.about}>
      <p>{versionLine(build)}</p>
      {build.builtAt && <p>Bygget {shortDateTime(build.builtAt)}</p>}
      {update && <p role="status">{updateStatusText(update)}</p>}
      <div className={styles.actions}>
        {updates && (
          <Pressable className={styles.action} aria-label="Se etter oppdateringer" disabled={checking} onPress={check}>
            {checking ? 'Ser etter oppdateringer…' : 'Se etter oppdateringer'}
          </Pressable>
        )}
        {copyText && (
          <Pressable
            className={styles.action}
            hint="Kopierer versjon, commit og byggetidspunkt, ingenting om deg eller kontoen"
            onPress={copy}
          >
            Kopier byggdetaljer
          </Pressable>
        )}
      </div>
      <p role="status">{message}</p>
    </div>
  )
}
