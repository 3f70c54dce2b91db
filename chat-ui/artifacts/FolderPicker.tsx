import { useMemo, useRef, useState } from 'react'
import { failureText } from '../../chat-core/artifacts/failures.ts'
import {
  changeFolders, countPages, folderAbove, foldersIn, isLibraryTop, loadModules, mayWriteIn, roomNames, type FolderChange,
} from '../../chat-core/artifacts/folders.ts'
import { LIBRARY_FOLDER } from '../../chat-core/artifacts/library/rules.ts'
import type { ArtifactLibraryFolder } from '../../chat-core/artifacts/library/walk.ts'
import { selectedFolder } from '../../chat-core/artifacts/state.ts'
import { sameAccount } from '../../chat-core/chat/accountChange.ts'
import { ErrorLine, PillButton, PrimaryPillButton, Row, Text, TextField, useFocusKept } from '../kit/index.ts'
import { renderProbe } from '../renderProbe.ts'
import { useArtifacts, useStores } from '../stores.tsx'
import styles from './artifacts.module.css'

type Mode = 'create' | 'rename' | 'modules'

/** Walks through the folders of all rooms. The one that is selected has its pages listed, and gets the new ones. */
export function FolderPicker() {
  const stores = useStores()
  const { artifacts, chat } = stores
  const folders = useArtifacts(state => state.folders)
  const selected = useArtifacts(selectedFolder)
  const [mode, setMode] = useState<Mode | null>(null)
  const [name, setName] = useState('')
  const [modules, setModules] = useState<readonly { key: string; name: string }[]>([])
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const box = useRef<HTMLDivElement>(null)
  useFocusKept(box)
  const { selectFolder } = artifacts.getState()

  async function run(work: () => Promise<void>, failed: string) {
    const isSameAccount = sameAccount(chat.getState)
    setBusy(true)
    setError('')
    try {
      await work()
    } catch (failure) {
      if (isSameAccount()) setError(failureText(failure, failed))
    }
    setBusy(false)
  }
  const change = (wanted: FolderChange) =>
    run(async () => {
      await changeFolders(stores, selected, wanted)
      open(null)
    }, 'Kunne ikke oppdatere mappen.')

  function open(next: Mode | null, text = '') {
    setMode(next)
    setName(text)
    setError('')
  }
  function openModules() {
    open('modules')
    setModules([])
    void run(async () => setModules(await loadModules(chat, selected)), 'Kunne ikke hente moduler.')
  }
  function go(folderId: string | null) {
    open(null)
    selectFolder(folderId)
  }

  const mayWrite = mayWriteIn(selected)
  const isNaming = mode === 'create' || mode === 'rename'
  return (
    <div ref={box} className={styles.folders} tabIndex={-1}>
      <Row wrap gap="sm">
        <PillButton small label="Alle sider" disabled={busy} onPress={() => go(null)} />
        {selected && (
          <PillButton small label="Opp ett nivå" disabled={busy} onPress={() => go(folderAbove(folders, selected))} />
        )}
        {mayWrite && (
          <>
            <PillButton small label="Ny mappe" disabled={busy} onPress={() => open('create')} />
            <PillButton small label="Fra systemmodul" disabled={busy} onPress={openModules} />
            {selected && !isLibraryTop(selected) && (
              <PillButton
                small
                label="Endre mappenavn"
                disabled={busy}
                onPress={() => open('rename', selected.folder.name)}
              />
            )}
          </>
        )}
      </Row>
      <Place selected={selected} />
      {mode === 'modules' && (
        <>
          <Text as="p" size="secondary">Velg en modul fra Zelto</Text>
          <Row wrap gap="sm">
            {modules.map(module => (
              <PillButton
                small
                key={module.key}
                label={module.name}
                disabled={busy}
                onPress={() => void change({ module: module.key })}
              />
            ))}
          </Row>
        </>
      )}
      {mode && (
        <form
          className={styles.naming}
          onSubmit={event => {
            event.preventDefault()
            if (!busy) void change(mode === 'rename' ? { rename: name } : { name })
          }}
        >
          {isNaming && (
            <>
              <TextField
                key={mode}
                aria-label="Mappenavn"
                placeholder="Mappenavn"
                autoFocus
                readOnly={busy}
                value={name}
                onChange={setName}
              />
              <PrimaryPillButton
                small
                type="submit"
                label={mode === 'create' ? 'Opprett mappe' : 'Lagre mappenavn'}
                busy={busy}
              />
            </>
          )}
          <PillButton small label="Lukk mappevalg" disabled={busy} onPress={() => open(null)} />
        </form>
      )}
      <ErrorLine text={error} />
      <FolderButtons folders={folders} selected={selected} busy={busy} onOpen={go} />
    </div>
  )
}

function Place({ selected }: { selected: ArtifactLibraryFolder | null }) {
  const sources = useArtifacts(state => state.sources)
  const rooms = useMemo(() => roomNames({ sources }), [sources])
  return (
    <Text as="p" size="secondary" tone="muted" role="status">
      {selected
        ? [rooms.get(selected.space.space_id) ?? selected.space.name, LIBRARY_FOLDER, ...selected.path].join(' / ')
        : 'Mapper etter rom og systemmodul'}
    </Text>
  )
}

function FolderButtons({ folders, selected, busy, onOpen }: {
  folders: readonly ArtifactLibraryFolder[]
  selected: ArtifactLibraryFolder | null
  busy: boolean
  onOpen: (folderId: string) => void
}) {
  const items = useArtifacts(state => state.items)
  const sources = useArtifacts(state => state.sources)
  const counts = useMemo(() => {
    renderProbe('countPages')
    return countPages(folders, items)
  }, [folders, items])
  const rooms = useMemo(() => roomNames({ sources }), [sources])
  const shown = useMemo(() => foldersIn({ folders, sources }, selected), [folders, sources, selected])
  if (shown.length === 0) return null
  return (
    <Row wrap gap="sm">
      {shown.map(one => {
        const { folder, space } = one
        const name = isLibraryTop(one) ? rooms.get(space.space_id) ?? space.name : folder.name
        const count = counts.get(folder.folder_id) ?? 0
        return (
          <PillButton
            small
            key={folder.folder_id}
            icon="folder"
            label={`${name} · ${count} ${count === 1 ? 'side' : 'sider'}`}
            disabled={busy}
            onPress={() => onOpen(folder.folder_id)}
          />
        )
      })}
    </Row>
  )
}
