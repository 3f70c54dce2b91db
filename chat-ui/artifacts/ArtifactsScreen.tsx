import { useEffect } from 'react'
import { useStore } from 'zustand'
import { ListScreen } from '../kit/index.ts'
import { useRecovery, useReload } from '../shell/reload.ts'
import { useArtifacts, useChat, useStores } from '../stores.tsx'
import { ArtifactEditor } from './ArtifactEditor.tsx'
import { ArtifactGenerator } from './ArtifactGenerator.tsx'
import { ArtifactViewer } from './ArtifactViewer.tsx'
import styles from './artifacts.module.css'
import { LibraryList } from './LibraryList.tsx'
import { ShareArtifactDialog } from './sharing/ShareArtifactDialog.tsx'

/** The pages of all rooms: one that is being written or that is open, or the library that leads to them. */
export function ArtifactsScreen() {
  const { artifactGenerator, artifactWriting, artifacts, chat } = useStores()
  const isWriting = useStore(artifactWriting, state => state.document !== null)
  const isGenerating = useStore(artifactGenerator, state => state.isOpen)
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
  useRecovery(() => artifacts.getState().error !== null, () => artifacts.getState().refresh())
  return (
    <ListScreen list={hasLookedBack && <LibraryList />} isCovered={activeId !== null || isWriting || isGenerating}>
      {activeId !== null && (
        <div className={styles.viewer} inert={isWriting || isGenerating}><ArtifactViewer key={activeId} /></div>
      )}
      {isGenerating && <ArtifactGenerator />}
      {isWriting && <ArtifactEditor />}
      <Sharing />
    </ListScreen>
  )
}

function Sharing() {
  const { artifacts } = useStores()
  const item = useArtifacts(state => state.sharing)
  const adoption = useChat(state => state.adoption)
  const company = useChat(state => state.company)
  return item && (
    <ShareArtifactDialog
      key={`${adoption} ${company} ${item.file.file_id}`}
      item={item}
      onClose={() => artifacts.getState().share(null)}
    />
  )
}
