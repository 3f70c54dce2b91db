/*
 * Edits an artifact's title, summary, tasks and content, with the draft kept in the writing store.
 * The fields are uncontrolled: they take their first text from the draft and then write each
 * change back to the store. The components subscribe to narrow parts of that store, so typing
 * doesn't draw the form again. This holds only as long as the form is mounted anew when another
 * draft takes over, which the key on the account's `adoption` sees to. Saving and leaving are the
 * store's work, and the form merely reflects their state.
 */
import { memo, useState, type ReactNode } from 'react'
import { useStore } from 'zustand'
import type { ArtifactDocument, TaskStatus } from '../../chat-core/artifacts/document/types.ts'
import type { PagePlace } from '../../chat-core/artifacts/pageSaving.ts'
import { MOST_TASKS, type ArtifactWritingStore } from '../../chat-core/artifacts/writingStore.ts'
import {
  BackHeader, DiscardDialog, ErrorLine, OptionChips, Over, PillButton, PrimaryPillButton, ScrollArea, TextArea,
  TextField,
} from '../kit/index.ts'
import { renderProbe } from '../renderProbe.ts'
import { useChat, useStores } from '../stores.tsx'
import styles from './editor.module.css'

/**
 * The chips are shown in this order.
 */
const statuses: readonly { key: TaskStatus; label: string }[] = [
  { key: 'todo', label: 'Planlagt' },
  { key: 'doing', label: 'Pågår' },
  { key: 'done', label: 'Fullført' },
  { key: 'blocked', label: 'Blokkert' },
]

/** Writes a page by hand. What is written lives in the store; the fields keep their own text, so a key draws nothing. */
export function ArtifactEditor() {
  // The page of another account may wait there, and must not get the words that stand in these fields.
  return <Editor key={useChat(state => state.adoption)} />
}

function Editor() {
  const { artifactWriting: writing } = useStores()
  const place = useStore(writing, state => state.place)
  const isSaving = useStore(writing, state => state.saving)
  const isLeaving = useStore(writing, state => state.leaving)
  const error = useStore(writing, state => state.error)
  // Selects the format and not the document, which changes with each key.
  const format = useStore(writing, state => state.document?.format)
  const { askToLeave, leave, save, stay, write } = writing.getState()
  // Read once at mounting, as the source of the `defaultValue`s. There must be a document in the
  // store by then, or reading `begun.title` throws.
  const [begun] = useState(() => writing.getState().document!)
  const isPlan = format === 'plan'
  return (
    <Over onClose={askToLeave}>
      <BackHeader title={place.page ? 'Rediger artifact' : 'Ny artifact'} subtitle={placeText(place)} onBack={askToLeave} />
      <ScrollArea className={styles.scroller}>
        <fieldset className={styles.fields} disabled={isSaving}>
          <TextField
            label="Tittel"
            aria-label="Artifact-tittel"
            autoFocus
            defaultValue={begun.title}
            onFocus={event => {
              // The name that a new page begins with gives way to the first key.
              if (!place.page && !writing.getState().changed) event.target.select()
            }}
            onChange={title => write({ title })}
          />
          <TextField
            aria-label="Kort beskrivelse"
            placeholder="Kort beskrivelse"
            defaultValue={begun.summary}
            onChange={summary => write({ summary })}
          />
          <Tasks writing={writing} />
          {isPlan && <NewTask writing={writing} />}
          <TextArea
            label={isPlan ? 'Notater' : 'Innhold'}
            aria-label="Artifact-innhold"
            rows={8}
            maxLines={30}
            defaultValue={begun.content}
            onChange={content => write({ content })}
          />
        </fieldset>
      </ScrollArea>
      <footer className={styles.footer}>
        <ErrorLine text={error} />
        <PillButton label="Avbryt" disabled={isSaving} onPress={askToLeave} />
        <PrimaryPillButton
          label={place.page ? 'Lagre ny versjon' : 'Opprett artifact'}
          busy={isSaving}
          onPress={() => void save()}
        />
      </footer>
      {isLeaving && <DiscardDialog onDiscard={leave} onClose={stay} />}
    </Over>
  )
}

/** Where the page lies, or will lie. */
export function placeText(place: PagePlace): string {
  // A page that exists shows its version and space, as in 'Versjon 3 · Salg'; a file without a
  // number counts as version 1. For a new page in folder 'Avtaler' of that space the text is 'Salg
  // / Avtaler'.
  if (place.page) return `Versjon ${place.page.file.version_no ?? 1} · ${place.page.space.name}`
  return place.folder
    ? [place.folder.space.name, ...place.folder.path].join(' / ')
    : 'Lagres i ditt eget rom i Zelto Drive'
}

function Tasks({ writing }: { writing: ArtifactWritingStore }) {
  const count = useStore(writing, state => state.document?.tasks.length ?? 0)
  // How many tasks there were at mounting, which tells old ones from those added since. With 2 at
  // the start, an added third has index 2, and 2 >= 2 makes it new: it takes the focus and has its
  // title selected.
  const [first] = useState(count)
  // The index can serve as key because this form offers no way to move or remove a task.
  return Array.from({ length: count }, (_, index) => (
    <Task key={index} index={index} isNew={index >= first} writing={writing} />
  ))
}

/**
 * The props are the same after a task is added, so `memo` spares the tasks that were already
 * there.
 */
const Task = memo(function Task({ index, isNew, writing }: {
  index: number
  isNew: boolean
  writing: ArtifactWritingStore
}): ReactNode {
  renderProbe('ArtifactTask')
  const { writeTask } = writing.getState()
  // Read once like `begun`, since the text fields need just a starting value.
  const [task] = useState(() => (writing.getState().document as ArtifactDocument).tasks[index]!)
  // The chips are controlled, unlike the text fields, so the chosen status has to be kept in
  // state.
  const [status, setStatus] = useState(task.status)
  const number = index + 1
  return (
    <section className={styles.task} aria-label={`Oppgave ${number}`}>
      <TextField
        aria-label={`Oppgave ${number}`}
        autoFocus={isNew}
        defaultValue={task.title}
        onFocus={isNew ? event => event.target.select() : undefined}
        onChange={title => writeTask(index, { title })}
      />
      <OptionChips
        options={statuses.map(({ key, label }) => ({ key, label: key === status ? `✓ ${label}` : label }))}
        value={status}
        onChange={next => {
          // The state moves the mark to the pressed chip; the store gets the value that will be
          // saved.
          setStatus(next)
          writeTask(index, { status: next })
        }}
      />
      <TextArea
        aria-label={`Detaljer for oppgave ${number}`}
        placeholder="Resultat, bevis eller blokkering"
        defaultValue={task.detail}
        onChange={detail => writeTask(index, { detail })}
      />
    </section>
  )
})

function NewTask({ writing }: { writing: ArtifactWritingStore }) {
  // Selects a yes or no, so the button is drawn again when the limit is reached and not for each
  // key in a task.
  const isFull = useStore(writing, state => (state.document?.tasks.length ?? 0) >= MOST_TASKS)
  return (
    <PillButton
      label="Legg til oppgave"
      className={styles.start}
      disabled={isFull}
      onPress={writing.getState().addTask}
    />
  )
}
