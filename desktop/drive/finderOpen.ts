/** Files that the system asks the app to open: an artifact opens in the app, and for anything else a box says why not. */
import type { Log } from '../diagnostics/diagnostics.ts'
import { messageOf } from '../errors.ts'
import type { Platform, PlatformWindow } from '../platform.ts'
import type { DriveFinder } from './driveFinder.ts'

const OTHER_ACCOUNT = 'Artifacten ligger på en annen konto.'
const NOT_AN_ARTIFACT = 'Denne filen kan ikke åpnes som artifact.'
const NO_FINDER_BUILD = 'Dette bygget har ikke Zelto Drive i Finder.'
const WHERE_ARTIFACTS_LIVE =
  'Zelto Chat åpner artifacts som ligger i en «Artifacts»-mappe i Zelto Drive. Legg filen der, og åpne den fra Drive i Finder.'

type FinderOpenOptions = {
  drive: Pick<DriveFinder, 'opened'>
  route: (link: string) => void
  show: () => void
  platform: { dialog: Pick<Platform['dialog'], 'showMessageBox'> }
  window: () => PlatformWindow | null
  /** The environment of the active account. */
  activeBaseUrl: () => string | undefined
  log: Log
}

export type FinderOpenResult = 'routed' | 'other-account' | 'unsupported' | 'outside'

export function createFinderOpen({ drive, route, show, platform, window, activeBaseUrl, log }: FinderOpenOptions) {
  function tell(message: string, detail: string): void {
    show()
    platform.dialog
      .showMessageBox({ parent: window(), message, detail })
      .catch(error => log('warning', `open-file: ${messageOf(error)}`))
  }

  return async function openFile(path: string): Promise<FinderOpenResult> {
    const file = await drive.opened(path)
    if (!('link' in file)) {
      log('warning', `open-file refused: ${path.slice(0, 300)}`)
      const isUnsupported = 'unsupported' in file
      tell(NOT_AN_ARTIFACT, isUnsupported ? NO_FINDER_BUILD : WHERE_ARTIFACTS_LIVE)
      return isUnsupported ? 'unsupported' : 'outside'
    }
    const { link, account } = file
    if (account.baseUrl === activeBaseUrl()) {
      route(link)
      return 'routed'
    }
    // The page would drop the link without a word.
    log('warning', `open-file: the artifact belongs to ${account.me}, not the active account`)
    tell(OTHER_ACCOUNT, `Bytt til ${account.me} i Zelto Chat og åpne den igjen.`)
    return 'other-account'
  }
}

/** The file that starts the app is announced before the app is ready and knows its accounts. */
export function installFinderOpen(
  options: FinderOpenOptions & { platform: Pick<Platform, 'app' | 'dialog'>; whenLoaded: () => Promise<void> },
): void {
  const openFile = createFinderOpen(options)
  options.platform.app.on('open-file', (event, path) => {
    event.preventDefault()
    options
      .whenLoaded()
      .then(() => openFile(path))
      .catch(error => options.log('warning', `open-file: ${messageOf(error)}`))
  })
}
