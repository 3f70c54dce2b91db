import { Component, type ErrorInfo, type ReactNode } from 'react'
import { classes } from './classes.ts'
import styles from './ErrorBoundary.module.css'

type Props = {
  children: ReactNode
  onError?: (error: Error, componentStack: string) => void
  /** Empties what the device has copied of the server: it may be what can't be drawn. Called before the second new try. */
  forgetCopies?: () => Promise<void>
  showDetails?: boolean
  /** Draws what the crash screen stands in, where it can't fill the place of the children. */
  around?: (crash: ReactNode) => ReactNode
}

/** Shows the crash screen in place of children that failed to draw. It leans on nothing, not even on the theme. */
export class ErrorBoundary extends Component<Props, { error: Error | null }> {
  override state: { error: Error | null } = { error: null }

  private hasTried = false

  static getDerivedStateFromError(thrown: unknown) {
    return { error: thrown instanceof Error ? thrown : new Error(String(thrown)) }
  }

  override componentDidCatch(thrown: unknown, { componentStack }: ErrorInfo) {
    const { error } = ErrorBoundary.getDerivedStateFromError(thrown)
    try {
      this.props.onError?.(error, componentStack ?? '')
    } catch (failure) {
      console.error('The crash could not be reported', failure)
    }
  }

  private tryAgain = async () => {
    if (this.hasTried) {
      await this.props.forgetCopies?.().catch((failure: unknown) => console.warn('The copies stay:', failure))
    }
    this.hasTried = true
    this.setState({ error: null })
  }

  override render() {
    const { error } = this.state
    const { around, children, showDetails } = this.props
    if (!error) return children
    const crash = (
      <div role="alert" className={classes(styles.crash, around && styles.inside)}>
        <h1>Noe gikk galt</h1>
        <p>Appen støtte på en uventet feil og måtte lukke skjermbildet. Ingenting du har sendt er tapt.</p>
        <button type="button" onClick={() => void this.tryAgain()}>
          Prøv igjen
        </button>
        {showDetails && <pre tabIndex={0}>{error.stack || error.message}</pre>}
      </div>
    )
    return around ? around(crash) : crash
  }
}
