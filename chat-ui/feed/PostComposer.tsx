/*
 * Lets a person write a new post, with a company, text, files, topics and perhaps a poll. The
 * draft lives in the feed store: a control works out the new value of its field from the draft it
 * was drawn with, hands it to changePost, and the form redraws from the result. While publishing
 * is set the fields are locked, and canPublish decides when the publish button can be pressed.
 * Component state holds just what belongs to a preview: its local address and whether it could be
 * drawn.
 */
import { useEffect, useState } from 'react'
import type { PickedFile } from '../../chat-core/api/types.ts'
import type { DraftFile, PostDraft } from '../../chat-core/feed/state.ts'
import { newsPlaces } from '../../chat-core/feed/posts.ts'
import { canPublish, mostFeedFiles, mostPollOptions, pollHint, postDraft } from '../../chat-core/feed/writing.ts'
import { formatFileSize } from '../../chat-core/text/fileTypes.ts'
import { Icon } from '../icons/index.ts'
import {
  BackHeader, ErrorLine, FilterChip, IconButton, PillButton, PrimaryPillButton, Row, ScrollArea, Text, TextArea,
  TextField,
} from '../kit/index.ts'
import { pickFile } from '../pickFiles.ts'
import { useChat, useFeed, useStores } from '../stores.tsx'
import { useToldHere } from '../useToldHere.ts'
import styles from './feed.module.css'
import { TagEditor } from './TagEditor.tsx'

/** A new post. What is written stands in the store, so it is still here after a look at something else. */
export function PostComposer({ followed }: { followed: readonly string[] }) {
  const { feed } = useStores()
  useToldHere(newsPlaces.composer)
  const draft = useFeed(postDraft)
  const companies = useChat(state => state.companies)
  // postDraft gives null when nothing is being written. The check stands after the hooks, so that
  // their order is the same with and without a draft.
  if (!draft) return null
  const { cancelPost, changePost, publish } = feed.getState()
  const { company, publishing, text } = draft
  // The chosen one stays, also when the person stops to follow it meanwhile.
  const offered = companies.filter(({ slug }) => followed.includes(slug) || slug === company)
  // The company chips appear only when there is a choice. With a single company, the subtitle is
  // enough to tell where the post will go.
  return (
    <>
      <BackHeader
        title="Nytt innlegg"
        subtitle={companies.find(({ slug }) => slug === company)?.name ?? company}
        onBack={cancelPost}
      />
      <ScrollArea className={styles.scroller}>
        <div className={styles.form}>
          {offered.length > 1 && (
            <div className={styles.group} role="group" aria-label="Publiser i">
              <Text size="label" tone="faint">PUBLISER I</Text>
              <Row wrap gap="sm">
                {offered.map(({ name, slug }) => (
                  <FilterChip
                    key={slug} size="sm" label={name} selected={slug === company} disabled={publishing}
                    onPress={() => changePost({ company: slug })}
                  />
                ))}
              </Row>
            </div>
          )}
          <TextArea
            aria-label="Innlegget"
            placeholder="Hva skjer i selskapet?"
            rows={5}
            maxLines={16}
            autoFocus
            readOnly={publishing}
            value={text}
            onChange={value => changePost({ text: value })}
          />
          <Files draft={draft} />
          <TagEditor tags={draft.tags} typedTag={draft.typedTag} disabled={publishing} onChange={changePost} />
          <Poll draft={draft} />
          {/* A topic that is half typed stays in its field, so that nothing moves away under the pointer. */}
          <div className={styles.group} onMouseDown={event => event.preventDefault()}>
            <Additions draft={draft} />
            <ErrorLine text={draft.error} />
            <PrimaryPillButton
              className={styles.publish}
              label={publishing ? 'Publiserer…' : 'Publiser'}
              disabled={!canPublish(draft)}
              onPress={() => void publish()}
            />
          </div>
        </div>
      </ScrollArea>
    </>
  )
}

function Additions({ draft: { files, options, publishing } }: { draft: PostDraft }) {
  const { attach, changePost } = useStores().feed.getState()
  // Appends to the alternatives of this render and sends the whole new list, since changePost
  // takes the field as it shall be.
  const addOptions = (...added: string[]) => changePost({ options: [...options, ...added] })
  // One button both starts and extends the poll: the first press adds two alternatives, since one
  // would be no choice, and later presses add one each, up to mostPollOptions. Files have a limit
  // of the same kind, and the label counts them once there is one.
  return (
    <Row wrap gap="sm">
      <PillButton
        label={files.length > 0 ? `Legg ved fil (${files.length}/${mostFeedFiles})` : 'Legg ved fil'}
        disabled={publishing || files.length >= mostFeedFiles}
        onPress={() => void attach(pickFile(''))}
      />
      <PillButton
        label={options.length > 0 ? 'Nytt alternativ' : 'Lag avstemning'}
        disabled={publishing || options.length >= mostPollOptions}
        onPress={() => (options.length > 0 ? addOptions('') : addOptions('', ''))}
      />
      {options.length > 0 && (
        <PillButton label="Fjern avstemningen" disabled={publishing} onPress={() => changePost({ options: [] })} />
      )}
    </Row>
  )
}

function Files({ draft: { files, publishing } }: { draft: PostDraft }) {
  const { changePost } = useStores().feed.getState()
  if (files.length === 0) return null
  // Entries are matched by identity, so two files with the same name are told apart. A change
  // copies the array and the one entry it concerns; the others keep their objects.
  return (
    <ul className={styles.group} aria-label="Filer">
      {files.map(file => (
        <ComposerFileRow
          key={file.id}
          file={file}
          disabled={publishing}
          onDescribe={alt => changePost({ files: files.map(one => (one === file ? { ...one, alt } : one)) })}
          onRemove={() => changePost({ files: files.filter(one => one !== file) })}
        />
      ))}
    </ul>
  )
}

function ComposerFileRow({ file, disabled, onDescribe, onRemove }: {
  file: DraftFile
  disabled: boolean
  onDescribe: (alt: string) => void
  onRemove: () => void
}) {
  const { alt, name, size, type } = file
  // Goes by the type of the file and not its name. Pictures alone get a preview and a field for a
  // description.
  const isPicture = type.startsWith('image/')
  return (
    <li className={styles.draftFile}>
      <span className={styles.thumb}>{isPicture ? <Preview file={file} /> : <Icon name="file" size={22} />}</span>
      <div className={styles.words}>
        <Text as="div" lines={1} size="secondary" weight="500">{name}</Text>
        <Text as="div" size="meta" tone="muted">{formatFileSize(size)}</Text>
        {isPicture && (
          <TextField
            placeholder="Hva viser bildet?" aria-label={`Beskriv ${name}`} value={alt} disabled={disabled}
            onChange={onDescribe}
          />
        )}
      </div>
      <IconButton icon="close" size={32} label={`Fjern ${name}`} disabled={disabled} onPress={onRemove} />
    </li>
  )
}

function Preview({ file }: { file: PickedFile }) {
  const url = useLocalFileUri(file)
  // Phones have pictures that the engine can't draw.
  const [isBroken, setIsBroken] = useState(false)
  // Nothing sets the flag back, so the icon stays for as long as this file has its row.
  if (isBroken) return <Icon name="image" size={22} />
  // A file with just a blob has no address at the first render, as the effect that makes one runs
  // after it. Nothing is drawn until then.
  return url ? <img src={url} alt="" onError={() => setIsBroken(true)} /> : null
}

/** An address of the file in this page, as long as it is shown. */
function useLocalFileUri({ blob, uri }: PickedFile): string | undefined {
  // Holds only an address that was made here; one that came with the file is used directly.
  const [made, setMade] = useState<string>()
  // Depends on the blob and not on the file object. Typing a description replaces the file object
  // at each key, but the blob in it is the same, so the address and the drawn picture stay.
  useEffect(() => {
    // An address that came with the file needs no copy, and isn't ours to revoke.
    if (uri || !blob) return
    const url = URL.createObjectURL(blob)
    // oxlint-disable-next-line react/set-state-in-effect
    setMade(url)
    // The browser keeps the blob in memory for as long as its address lives. The cleanup frees it
    // when the preview goes away or gets another blob.
    return () => URL.revokeObjectURL(url)
  }, [uri, blob])
  // The file's own address goes first, also if one was made earlier.
  return uri ?? made
}

function Poll({ draft }: { draft: PostDraft }) {
  const { changePost } = useStores().feed.getState()
  const { options, publishing } = draft
  // The list of alternatives is all that makes a poll, so removing the last of them removes the
  // poll as well.
  if (options.length === 0) return null
  const hint = pollHint(draft)
  // Alternatives have no id, so the rows are keyed by their place. That works because the text of
  // each field comes from the draft: taking index 1 out of A, B, C leaves A, C, and the second
  // field then shows C. Both with and toSpliced return a copy, so the array in the store is never
  // changed in place.
  return (
    <div className={styles.group} role="group" aria-label="Avstemning">
      <Text size="label" tone="faint">AVSTEMNING — SPØRSMÅLET ER TEKSTEN OVER</Text>
      {options.map((option, index) => (
        <div key={index} className={styles.optionRow}>
          <TextField
            aria-label={`Svaralternativ ${index + 1}`}
            placeholder={`Alternativ ${index + 1}`}
            value={option}
            disabled={publishing}
            onChange={text => changePost({ options: options.with(index, text) })}
          />
          <IconButton
            // A new one for the alternative that moves up, so that a double click removes one.
            key={options.length}
            icon="close" size={32} label={`Fjern alternativ ${index + 1}`} disabled={publishing}
            onPress={() => changePost({ options: options.toSpliced(index, 1) })}
          />
        </div>
      ))}
      {hint && <Text size="secondary" tone="muted">{hint}</Text>}
    </div>
  )
}
