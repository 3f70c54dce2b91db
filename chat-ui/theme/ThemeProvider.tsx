import { createContext, use, useSyncExternalStore, type CSSProperties, type ReactNode } from 'react'
import { isMacPlatform } from '../platform.ts'
import './base.css'
import { themeVariables } from './variables.ts'
import { darkTheme, lightTheme, type Scheme, type Theme } from './theme.ts'

const ThemeContext = createContext<Theme>(lightTheme)

/**
 * Gives everything below it one colour set: as a record through `useTheme`, and as variables to style sheets.
 * Without `force` it follows the system, and with it the person's own choice, which the desktop process applies
 * to the whole window.
 */
export function ThemeProvider({ force, children }: { force?: Scheme; children: ReactNode }) {
  const system = useSyncExternalStore(watchSystemScheme, readSystemScheme)
  const scheme = force ?? system
  const theme = scheme === 'dark' ? darkTheme : lightTheme
  return (
    <ThemeContext value={theme}>
      <div className="theme" data-scheme={scheme} data-scrollbars={scrollbars} style={variables[scheme]}>
        {children}
      </div>
    </ThemeContext>
  )
}

export function useTheme(): Theme {
  return use(ThemeContext)
}

/** The ones of macOS are thin by themselves. Those of other systems have grey arrows unless they are styled. */
const scrollbars = isMacPlatform() ? undefined : 'ours'

const variables: Record<Scheme, CSSProperties> = {
  light: themeVariables(lightTheme),
  dark: themeVariables(darkTheme),
}

const darkQuery = '(prefers-color-scheme: dark)'

function watchSystemScheme(changed: () => void): () => void {
  const query = window.matchMedia(darkQuery)
  query.addEventListener('change', changed)
  return () => query.removeEventListener('change', changed)
}

function readSystemScheme(): Scheme {
  return window.matchMedia(darkQuery).matches ? 'dark' : 'light'
}
