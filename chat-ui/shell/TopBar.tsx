import type { ReactNode } from 'react'
import { MenuButton, ScreenTitleBar, splitWidth, useWindowSize } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import { EnvironmentBadge } from './EnvironmentBadge.tsx'
import styles from './TopBar.module.css'

/** Stands above the conversation list of a narrow window, where no rail leads to the menu. */
export function MobileTopBar({ brand }: { brand?: ReactNode }) {
  return (
    <div className={styles.bar}>
      <SectionMenuButton />
      {brand ?? <span className={styles.brand}>ZELTO</span>}
      <EnvironmentBadge />
    </div>
  )
}

/** For a section with a header of its own: leads to the menu in a narrow window. */
export function SectionMenuButton() {
  const { shell } = useStores()
  const { width } = useWindowSize()
  return width < splitWidth && <MenuButton onPress={() => shell.getState().show({ kind: 'drawer' })} />
}

/** The title of a section. In a narrow window it leads to the menu, too. */
export function SectionTitleBar({ title }: { title: string }) {
  const { shell } = useStores()
  const { width } = useWindowSize()
  const openMenu = () => shell.getState().show({ kind: 'drawer' })
  return <ScreenTitleBar title={title} onMenu={width < splitWidth ? openMenu : undefined} />
}
