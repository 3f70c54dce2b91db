import type { Appearance, ShellSettings } from '../../common/records.ts'
import { useHost } from '../host.tsx'
import { PillButton } from '../kit/index.ts'
import styles from './DeviceSettings.module.css'
import {
  RowError, SettingsCard, SettingsChoiceRow, SettingsFootnote, SettingsLabel, SettingsToggleRow, useRowAction,
} from './rows.tsx'
import { useDesktopValue, useShellSettings } from './useShellSettings.ts'
import { nextZoomLevel, zoomPercent } from './zoom.ts'

const appearanceModes = [
  { value: 'system', label: 'Følg systemet' },
  { value: 'light', label: 'Lys' },
  { value: 'dark', label: 'Mørk' },
] as const satisfies readonly { value: Appearance; label: string }[]

export function AppearanceSettings() {
  const { appearance } = useHost()
  const { value: mode, change } = useDesktopValue(appearance && (() => appearance()))
  return (
    <>
      <SettingsCard>
        <SettingsChoiceRow
          label="Utseende"
          value={mode ?? 'system'}
          choices={appearanceModes}
          onChange={choice => appearance && change(choice, () => appearance(choice))}
        />
      </SettingsCard>
      <WindowSettings />
      <SettingsFootnote>
        Gjelder denne enheten. En mørk Mac og en lys telefon er et ærlig valg, så valget følger deg ikke mellom dem.
        «Følg systemet» gjør det operativsystemet gjør.
      </SettingsFootnote>
    </>
  )
}

function WindowSettings() {
  const { settings, change } = useShellSettings()
  if (!settings) return null
  const { zoom, openAtLogin, showInMenuBar } = settings
  return (
    <SettingsCard title="Vinduet">
      <ZoomRow zoom={zoom} change={change} />
      {openAtLogin !== null && (
        <SettingsToggleRow
          label="Start ved innlogging"
          tag="Mac"
          hint="Zelto Chat åpner seg når du logger inn på maskinen"
          value={openAtLogin}
          onChange={async on => {
            const answer = await change({ openAtLogin: on })
            if (answer.openAtLogin === on) return
            throw new Error('Maskinen sa nei. Sjekk Påloggingsobjekter i Systeminnstillinger.')
          }}
        />
      )}
      {showInMenuBar !== null && (
        <SettingsToggleRow
          label="Vis i menylinjen"
          tag="Mac"
          hint="Ikonet øverst på skjermen, med antallet uleste"
          value={showInMenuBar}
          onChange={on => change({ showInMenuBar: on })}
        />
      )}
    </SettingsCard>
  )
}

function ZoomRow({ zoom, change }: {
  zoom: number
  change: (changes: Partial<ShellSettings>) => Promise<ShellSettings>
}) {
  const { error, run } = useRowAction('Zoom')
  const [smaller, larger] = [nextZoomLevel(zoom, -1), nextZoomLevel(zoom, 1)]
  const button = (label: string, accessibilityLabel: string, to: number | null) => (
    <PillButton
      className={styles.step}
      label={label}
      accessibilityLabel={accessibilityLabel}
      disabled={to === null || to === zoom}
      onPress={() => run(async () => {
        await change({ zoom: to! }).catch((cause: unknown) => {
          throw new Error('Kunne ikke endre zoom.', { cause })
        })
      })}
    />
  )
  return (
    <div className={styles.zoom}>
      <SettingsLabel label="Zoom" hint="Størrelsen på alt i vinduet · ⌘+ og ⌘− gjør det samme" />
      <div className={styles.steps}>
        {button('−', 'Mindre', smaller)}
        <output className={styles.percent} aria-label={`Zoom ${zoomPercent(zoom)} prosent`}>{zoomPercent(zoom)} %</output>
        {button('+', 'Større', larger)}
        {button('100 %', 'Tilbakestill zoom', 0)}
      </div>
      <RowError text={error} />
    </div>
  )
}

export function PrivacySettings() {
  const { settings, change } = useShellSettings()
  return (
    <>
      <SettingsCard>
        <SettingsToggleRow
          label="Skjermbilde til utklippstavlen"
          tag="Mac"
          hint="Et skjermbilde du tar i appen, legges også på utklippstavlen"
          value={settings?.screenshotToClipboard ?? true}
          disabled={!settings}
          onChange={on => change({ screenshotToClipboard: on })}
        />
      </SettingsCard>
      <SettingsFootnote>
        Alle programmer på Macen kan lese utklippstavlen, og den kan følge med til andre enheter på samme iCloud-konto.
        Slå av hvis du tar bilder av kundedata. Samme valg ligger i skjermbildemenyen ved skrivefeltet.
      </SettingsFootnote>
    </>
  )
}
