import { useEffect } from 'react'
import { useReload } from '../shell/reload.ts'
import { useArtifacts, useStores } from '../stores.tsx'
import { ArtifactViewer } from './ArtifactViewer.tsx'
import styles from './artifacts.module.css'
import { LibraryList } from './LibraryList.tsx'

/** The pages of all rooms: one that is open, or the library that leads to them. */
export function ArtifactsScreen() {
  const { artifacts, chat } = useStores()
  const activeId = useArtifacts(state => state.activeId)
  const hasLookedBack = useArtifacts(state => state.hasLookedBack)
  const mustAsk = useArtifacts(state => !state.loaded && !state.loading)
  useEffect(() => {
    if (mustAsk && chat.getState().session) void artifacts.getState().refresh()
  }, [artifacts, chat, mustAsk])
  useReload(() => {
    const { activeId: id, openShared, refresh } = artifacts.getState()
    return id ? openShared(id) : refresh()
  })
  return (
    <div className={styles.screen}>
      {/* It keeps its place, search and choices while a page lies over it. */}
      <div className={styles.library} inert={activeId !== null}>{hasLookedBack && <LibraryList />}</div>
      {activeId !== null && <ArtifactViewer key={activeId} />}
    </div>
  )
}
