/*
 * Edits a list of topics through a text field, suggestions and remove buttons. It holds no state:
 * `tags` and `typedTag` come in as props, and changes leave through `onChange` as a partial that
 * the owner must merge into what it has. Enter, a comma, leaving the field and picking a
 * suggestion all end in `withTypedTag`, which decides what the new list is.
 */
import type { KeyboardEvent } from 'react'
import type { WrittenTags } from '../../chat-core/feed/state.ts'
import { feedTagLabel, mostFeedTags, normalizeFeedTag, withTypedTag } from '../../chat-core/feed/tags.ts'
import { Column, FilterChip, IconButton, Row, Text, TextField } from '../kit/index.ts'
import { useFeed } from '../stores.tsx'
import styles from './feed.module.css'

const MOST_SUGGESTIONS = 6

/** The topics of a post. Its owner keeps them, and what is being typed too. */
export function TagEditor({ tags, typedTag, disabled, onChange }: WrittenTags & {
  disabled: boolean
  onChange: (change: Partial<WrittenTags>) => void
}) {
  const vocabulary = useFeed(state => state.vocabulary)
  // Normalized to be comparable with `tag` in the vocabulary, so a topic written a little
  // differently isn't suggested again.
  const chosen = tags.map(normalizeFeedTag)
  // Filtering comes before cutting: if two of the first six are chosen, the next two in the
  // vocabulary take their places.
  const suggestions = vocabulary.filter(({ tag }) => !chosen.includes(tag)).slice(0, MOST_SUGGESTIONS)

  function add(text: string): void {
    const next = withTypedTag(tags, text)
    // Getting the same array back means nothing was added. Then the owner isn't told, and the
    // typed text stays where it is.
    if (next !== tags) onChange({ tags: next, typedTag: '' })
  }
  // Each comma finishes a topic and the rest stays in the field: `rug, loff, gr` adds the first
  // two and leaves `gr`. Pasted lists work the same way.
  function type(text: string): void {
    if (!text.includes(',')) return onChange({ typedTag: text })
    const parts = text.split(',')
    const typed = parts.pop()!
    // Tags and rest go out in one change. Only the start is trimmed, so a space can still be typed
    // between two words. `reduce` also passes an index and the array, which matters if
    // `withTypedTag` ever takes a third parameter.
    onChange({ tags: parts.reduce(withTypedTag, tags), typedTag: typed.trimStart() })
  }
  function onKeyDown(event: KeyboardEvent) {
    // While an input method is composing, Enter accepts its proposal and must not add a
    // half-written topic.
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
    event.preventDefault()
    add(typedTag)
  }
  function pick(label: string): void {
    // Whoever has typed its beginning meant this one.
    const isBegun = normalizeFeedTag(label).startsWith(normalizeFeedTag(typedTag))
    // With `br` typed, picking `brød` clears the field; with `lo` typed, the text stays. Spreading
    // false adds no key, so `typedTag` is then left out of the change.
    onChange({ tags: withTypedTag(tags, label), ...(isBegun && { typedTag: '' }) })
  }

  return (
    <Column gap="sm" role="group" aria-label="Emneknagger">
      <Text size="label" tone="faint">EMNEKNAGGER</Text>
      {tags.length > 0 && (
        <Row wrap gap="sm">
          {tags.map(tag => (
            <span key={tag} className={styles.tag}>
              {tag}
              <IconButton
                icon="close" size={24} label={`Fjern emneknagg ${tag}`} disabled={disabled}
                onPress={() => onChange({ tags: tags.filter(one => one !== tag) })}
              />
            </span>
          ))}
        </Row>
      )}
      {tags.length < mostFeedTags && (
        <>
          <TextField
            aria-label="Legg til emneknagg"
            placeholder="Legg til emneknagg"
            value={typedTag}
            disabled={disabled}
            onChange={type}
            onKeyDown={onKeyDown}
            onBlur={() => add(typedTag)}
          />
          {suggestions.length > 0 && (
            // The field keeps the focus: leaving it would add what is typed there.
            <Row wrap gap="sm" onMouseDown={event => event.preventDefault()}>
              {suggestions.map(entry => (
                <FilterChip
                  key={entry.tag}
                  size="sm"
                  label={feedTagLabel(entry)}
                  accessibilityLabel={`Legg til emneknagg ${feedTagLabel(entry)}`}
                  disabled={disabled}
                  onPress={() => pick(feedTagLabel(entry))}
                />
              ))}
            </Row>
          )}
        </>
      )}
    </Column>
  )
}
