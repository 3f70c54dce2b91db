import { useState } from 'react'
import { useStore } from 'zustand'
import { selectedFolder } from '../../chat-core/artifacts/state.ts'
import { ArtifactFrame } from '../documents/ArtifactFrame.tsx'
import {
  BackHeader, ErrorLine, PillButton, PrimaryPillButton, Spinner, Text, TextArea, useKeys, useWindowSize,
} from '../kit/index.ts'
import { useArtifacts, useStores } from '../stores.tsx'
import styles from './editor.module.css'

/** From this window width on, title and buttons stand side by side. */
const ROOMY = 760

/** The newest proposal, and what can be done with it. */
export function GenerationProposal() {
  const { artifactGenerator, artifactWriting } = useStores()
  const folder = useArtifacts(selectedFolder)
  const rounds = useStore(artifactGenerator, state => state.rounds)
  const busy = useStore(artifactGenerator, state => state.busy)
  const saving = useStore(artifactGenerator, state => state.saving)
  const isRoomy = useWindowSize().width >= ROOMY
  const { back, close, save } = artifactGenerator.getState()
  const { corrections, document, engine, page } = rounds.at(-1)!
  const leave = () => {
    if (!busy && !saving) back()
  }
  useKeys({ Escape: leave })
  const actions = (
    <div className={styles.buttons}>
      <PillButton
        label="Rediger selv"
        disabled={saving || busy}
        onPress={() => {
          close()
          artifactWriting.getState().begin(document, { folder })
        }}
      />
      <PrimaryPillButton label="Lagre i biblioteket" busy={saving} disabled={busy} onPress={() => void save(folder)} />
    </div>
  )
  return (
    <>
      <BackHeader
        title={document.title}
        subtitle={[`Forslag ${rounds.length}`, engine.model || engine.id, 'ikke lagret'].filter(Boolean).join(' · ')}
        onBack={leave}
        right={isRoomy && actions}
      />
      {!isRoomy && <div className={styles.top}>{actions}</div>}
      <div className={styles.proposal}>
        {page === null ? (
          <div className={styles.undrawn}>
            <Text as="p" weight="600">Forslaget kunne ikke tegnes.</Text>
            <Text as="p">{document.summary}</Text>
          </div>
        ) : <Page html={page} title={document.title} busy={busy} />}
      </div>
      <div className={styles.request}>
        {corrections.length > 0 && (
          <Text as="p" size="meta" tone="muted">
            Modellen rettet seg {corrections.length} {corrections.length === 1 ? 'gang' : 'ganger'} før siden var gyldig.
          </Text>
        )}
        <Request />
      </div>
    </>
  )
}

function Page({ html, title, busy }: { html: string; title: string; busy: boolean }) {
  const [state, setState] = useState<{ of: string; error?: string } | null>(null)
  const shown = state?.of === html ? state : null
  return (
    <>
      <ArtifactFrame
        html={html}
        title={title}
        onReady={() => setState({ of: html })}
        onError={error => setState({ of: html, error: error || 'Kunne ikke vise forslaget.' })}
      />
      {(busy || !shown) && <div className={styles.waiting}><Spinner size={24} /></div>}
      {!busy && shown?.error && <ErrorLine inset text={shown.error} />}
    </>
  )
}

function Request() {
  const { artifactGenerator } = useStores()
  const busy = useStore(artifactGenerator, state => state.busy)
  const isLocked = useStore(artifactGenerator, state => state.busy || state.saving)
  const error = useStore(artifactGenerator, state => state.saveError ?? state.error)
  const request = useStore(artifactGenerator, state => state.request)
  const { discard, generate } = artifactGenerator.getState()
  return (
    <>
      <ErrorLine text={error} />
      <TextArea
        aria-label="Be om en endring"
        placeholder="Be om en endring — «kortere tekst per steg», «legg til et steg for retur»"
        autoFocus
        readOnly={isLocked}
        value={request}
        onChange={text => artifactGenerator.setState({ request: text })}
      />
      <div className={styles.buttons}>
        <PrimaryPillButton
          label="Be om endringen"
          busy={busy}
          disabled={isLocked || !request.trim()}
          onPress={() => void generate()}
        />
        <PillButton label="Forkast" disabled={isLocked} onPress={discard} />
      </div>
    </>
  )
}
