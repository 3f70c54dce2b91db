/*
 * Takes a description of a page, and optionally a kind of page and a model, and has the generator
 * store make a proposal from it. What is chosen is written straight to that store and read back
 * from there, so it doesn't depend on the form staying mounted. As soon as the store holds a
 * round, the proposal takes the form's place. While a page is being made, the form is locked and
 * can't be left.
 */
import { useState } from 'react'
import { useStore } from 'zustand'
import { USUAL_BRIEF_CHARS } from '../../chat-core/api/artifacts.ts'
import { selectedFolder } from '../../chat-core/artifacts/state.ts'
import {
  BackHeader, Column, ErrorLine, FilterChip, LabeledChipGroup, Over, PillButton, PrimaryPillButton, RadioGroup,
  ScrollArea, Text, TextArea, useKeys,
} from '../kit/index.ts'
import { useArtifacts, useStores } from '../stores.tsx'
import { placeText } from './ArtifactEditor.tsx'
import styles from './editor.module.css'
import { GenerationProposal } from './GenerationProposal.tsx'

/** Has pages made from a description: first the description, then the newest proposal. */
export function ArtifactGenerator() {
  const { artifactGenerator } = useStores()
  // Reduced to a yes or no, so that typing in the description doesn't draw this level too.
  const hasProposal = useStore(artifactGenerator, state => state.rounds.length > 0)
  return (
    <Over>
      {hasProposal ? <GenerationProposal /> : <Description />}
    </Over>
  )
}

function Description() {
  const { artifactGenerator } = useStores()
  const folder = useArtifacts(selectedFolder)
  // Follows the whole store, as nearly all of it is shown here. `brief` is a controlled value, so
  // each key goes through the store and back. Until `offer` is there, the length limit is the
  // usual one and the kinds of page are left out.
  const { brief, busy, error, offer, recipe } = useStore(artifactGenerator)
  // Concerns the form alone, so it isn't in the store: the model list is folded again when the
  // form is next mounted, while the chosen model stays.
  const [choosesEngine, setChoosesEngine] = useState(false)
  const { close, generate } = artifactGenerator.getState()
  // Serves both the back button and Escape, which can't be disabled the way 'Avbryt' is, so the
  // check for `busy` is made here.
  const leave = () => {
    if (!busy) close()
  }
  // `Over` gets no `onClose` from this screen, so Escape is bound here.
  useKeys({ Escape: leave })
  // Pressing the chosen kind of page again sets `recipe` to null, which leaves the form to the
  // model. A description of nothing but spaces is empty after `trim`, and the main button stays
  // disabled.
  return (
    <>
      <BackHeader title="Lag en artifact" subtitle={placeText({ folder })} onBack={leave} />
      <ScrollArea className={styles.scroller}>
        <div className={styles.fields}>
          <Text as="p" tone="muted">
            Beskriv siden du vil ha. Du får et forslag du kan se på, be om endringer i, og lagre selv — ingenting lagres før
            du trykker lagre.
          </Text>
          <TextArea
            label="Hva skal siden vise?"
            aria-label="Beskriv siden"
            placeholder="F.eks: «En klikkbar side som forklarer de fem stegene fra signert avtale til første ordre ut av lageret — hva som skjer, hvem som gjør det og hvor lang tid det tar.»"
            rows={6}
            maxLines={20}
            autoFocus
            maxLength={offer?.briefChars ?? USUAL_BRIEF_CHARS}
            readOnly={busy}
            value={brief}
            onChange={text => artifactGenerator.setState({ brief: text })}
          />
          {offer && offer.recipes.length > 0 && (
            <Column gap="sm">
              <LabeledChipGroup label="Hva slags side">
                {offer.recipes.map(({ id, label }) => (
                  <FilterChip
                    key={id}
                    size="sm"
                    label={label || id}
                    selected={id === recipe}
                    disabled={busy}
                    onPress={() => artifactGenerator.setState({ recipe: id === recipe ? null : id })}
                  />
                ))}
              </LabeledChipGroup>
              <Text as="p" size="meta" tone="muted">
                Valgfritt. Uten et valg bestemmer modellen formen ut fra bestillingen.
              </Text>
            </Column>
          )}
          <PillButton
            label={choosesEngine ? 'Skjul modellvalg' : 'Velg modell'}
            className={styles.start}
            aria-expanded={choosesEngine}
            disabled={busy}
            onPress={() => setChoosesEngine(!choosesEngine)}
          />
          {choosesEngine && <EnginePicker />}
        </div>
      </ScrollArea>
      <footer className={styles.footer}>
        <ErrorLine text={error} />
        {busy && (
          <Text as="p" size="secondary" tone="muted" role="status">
            Skriver siden. En rik side tar gjerne ett til tre minutter — du kan la vinduet stå.
          </Text>
        )}
        <PillButton label="Avbryt" disabled={busy} onPress={close} />
        <PrimaryPillButton label="Lag siden" busy={busy} disabled={!brief.trim()} onPress={() => void generate()} />
      </footer>
    </>
  )
}

function EnginePicker() {
  const { artifactGenerator } = useStores()
  const { busy, engine, offer, offerError } = useStore(artifactGenerator)
  // Covers both an offer that hasn't come and one without models. The store's own error is shown
  // if there is one, otherwise the general text; a page can be made either way.
  if (!offer?.engines.length) {
    return (
      <Text as="p" size="secondary" tone="muted">
        {offerError ?? 'Modellisten er ikke tilgjengelig. Siden lages på standardmodellen.'}
      </Text>
    )
  }
  // With no choice made, the default model is shown as selected without being written to the
  // store, so `engine` stays unset until somebody picks. Only `available === false` blocks a
  // model; a missing value counts as available. An empty label gives way to the id, and an empty
  // reason to the general text.
  return (
    <RadioGroup
      label="Modell"
      value={engine ?? offer.defaultEngine}
      onChange={id => artifactGenerator.setState({ engine: id })}
      options={offer.engines.map(({ available, description, id, label, reason }) => ({
        key: id,
        label: label || id,
        description: available === false ? reason || 'Ikke tilgjengelig akkurat nå.' : description,
        disabled: busy || available === false,
      }))}
    />
  )
}
