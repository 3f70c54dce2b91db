/*
 * Turns settings described by the server into controls and sends changed values back. The list
 * holds the lock and knows the keys; it wraps onChange for each control, which therefore deals
 * with values alone. A switch on the kind picks the control, and the text fields keep what is
 * being typed in local state until it is sent. What is shown as saved comes from the control in
 * the props, so a new value appears when the parent passes it in.
 */
import { useState, type FormEvent, type ReactNode } from 'react'
import type { ServerControlSpec } from '../../chat-core/api/automations.ts'
import {
  addEntry, entriesOf, isChecked, numberOf, removeEntry, stepNumber, toggleOption, typedNumber, valueText,
} from '../../chat-core/automations/controls.ts'
import { classes, Column, FilterChip, PillButton, Switch, Text, TextField } from '../kit/index.ts'
import styles from './automations.module.css'

export type ServerControlProps = {
  control: ServerControlSpec
  /** It can be read and takes no input. */
  locked: boolean
  /** Answers false when the value has to be given again. */
  onChange: (value: unknown) => Promise<boolean>
}

/** A setting that the server describes. Kinds that are newer than this client are shown and can't be changed. */
export function ServerControl(props: ServerControlProps) {
  // The switch and the chips needn't look at `locked`, because the list's wrapper answers false
  // without saving. The text fields use it to become read-only and to keep what was typed.
  const { control, locked, onChange } = props
  const { hint, kind, label, value } = control
  switch (kind) {
    case 'toggle':
      // Only a real true counts as on; a missing value is shown as off.
      return (
        <Switch
          label={label}
          description={hint}
          mark={<Text tone="muted"> · {value === true ? 'På' : 'Av'}</Text>}
          checked={value === true}
          onChange={on => void onChange(on)}
        />
      )
    case 'multi':
    case 'choice':
      return <Options {...props} />
    case 'number':
      return <NumberField {...props} />
    case 'tags':
    case 'numbers':
      return <Entries {...{ control, locked, onChange }} />
    default:
      return <Titled control={control}><Text as="p">{valueText(control)}</Text></Titled>
  }
}

/** All settings of a channel. One change is saved at a time, and meanwhile the others wait. */
export function ServerControlList({ controls, busy, disabled, grouped, onChange }: {
  /**
   * Order matters, as a heading is drawn by comparing a control with the one before it.
   */
  controls: readonly ServerControlSpec[]
  /** What is under way. */
  busy: string
  disabled?: boolean
  /** With the headings of their sections. */
  grouped?: boolean
  onChange: (key: string, value: unknown) => Promise<boolean>
}) {
  // `busy` may hold the key of the control being saved or the name of another action, such as
  // 'preview'. Either locks the whole list, but only a matching key marks a control as saving.
  const locked = disabled || busy !== ''
  return (
    // Nothing is switched off for the engine, so the focus stays where it is while something is saved.
    <div
      role="group"
      aria-label="Innstillinger"
      aria-disabled={locked}
      className={classes(styles.controls, disabled ? styles.readOnly : locked && styles.waiting)}
    >
      {controls.map((control, index) => {
        // The first control has none before it and so gets its heading. Sections A, A, B give
        // headings above the first and third, while A, B, A would show A twice.
        const { key, section } = control
        return (
          // The same key may come twice.
          <div key={`${key} ${index}`} className={classes(busy === key && styles.saving)}>
            {grouped && section && section !== controls[index - 1]?.section && (
              <Text as="h4" size="label" tone="faint" className={styles.section}>{section}</Text>
            )}
            <ServerControl
              control={control}
              locked={locked}
              onChange={async value => !locked && onChange(key, value)}
            />
          </div>
        )
      })}
    </div>
  )
}

/**
 * The visible label and hint are hidden from screen readers because the group already carries both
 * as its name and description.
 */
function Titled({ control: { hint, label }, role = 'group', children }: {
  control: ServerControlSpec
  role?: 'group' | 'radiogroup'
  children: ReactNode
}) {
  return (
    <Column gap={6} role={role} aria-label={label} aria-description={hint || undefined}>
      <div aria-hidden>
        <div>{label}</div>
        {hint && <Text as="div" size="secondary" tone="muted">{hint}</Text>}
      </div>
      {children}
    </Column>
  )
}

function Options({ control, onChange }: ServerControlProps) {
  const { empty_label, kind, label, options } = control
  const isChoice = kind === 'choice'
  // A choice never counts as empty here, so the text for an empty setting is for 'multi' alone.
  const isEmpty = !isChoice && !options.some(option => isChecked(control, option))
  return (
    <Titled control={control} role={isChoice ? 'radiogroup' : 'group'}>
      <div className={styles.chips}>
        {options.map((option, index) => {
          const isOn = isChecked(control, option)
          return (
            <FilterChip
              key={`${option.value} ${index}`}
              size="sm"
              role={isChoice ? 'radio' : 'checkbox'}
              label={option.label}
              accessibilityLabel={isChoice ? undefined : `${label}: ${option.label}`}
              selected={isOn}
              onPress={() => {
                // A 'multi' sends the value that toggleOption works out from the whole control, a
                // choice just the option's own. Pressing the chosen one again saves nothing.
                if (!isChoice) void onChange(toggleOption(control, option))
                else if (!isOn) void onChange(option.value)
              }}
            />
          )
        })}
      </div>
      {isEmpty && empty_label && <Text as="p" size="secondary" tone="muted">{empty_label}</Text>}
    </Titled>
  )
}

function NumberField({ control, locked, onChange }: ServerControlProps) {
  const { label, suffix } = control
  // Null means that nobody is typing and the server's number is shown. An emptied field is '' and
  // stays empty, which is why the checks are against null and not for truthiness.
  const [typed, setTyped] = useState<string | null>(null)

  async function send(value: number | undefined) {
    // Returns before the reset below, so text typed before the lock isn't lost.
    if (locked) return
    // No usable number means nothing to save: the text is dropped and the field goes back to the
    // server's number.
    if (value !== undefined) {
      // Shows the new number during the save. After a press on a step button nothing was typed,
      // and the old number would otherwise stand there until the answer came.
      setTyped(String(value))
      await onChange(value)
    }
    // Reached whether the save went well or not. If 12 was sent and refused, the field returns to
    // the number the control still has.
    setTyped(null)
  }
  // Runs on Enter and on leaving the field. Passing through without typing leaves null, so nothing
  // is sent.
  const sendTyped = () => typed !== null && void send(typedNumber(control, typed))
  // The step gets the typed text too, so it can start from what stands in the field rather than
  // from the last saved number.
  const step = (sign: '−' | '+', name: string) => (
    <PillButton
      label={sign}
      accessibilityLabel={`${name} ${label}`}
      className={styles.step}
      // A field with something typed keeps the focus, else that would be saved first and lock the button.
      onMouseDown={event => typed !== null && event.preventDefault()}
      onPress={() => void send(stepNumber(control, typed, sign === '+' ? 1 : -1))}
    />
  )
  return (
    <Titled control={control}>
      <form
        className={styles.number}
        onSubmit={event => {
          // Keeps the browser from submitting the form itself and loading the page anew.
          event.preventDefault()
          sendTyped()
        }}
      >
        {step('−', 'Senk')}
        <TextField
          aria-label={label}
          inputMode="numeric"
          className={styles.figure}
          readOnly={locked}
          value={typed ?? String(numberOf(control))}
          onChange={setTyped}
          onBlur={sendTyped}
        />
        {step('+', 'Øk')}
        {suffix && <Text tone="muted">{suffix}</Text>}
      </form>
    </Titled>
  )
}

/** Words or numbers that people add and take away. */
function Entries({ control, locked, onChange }: ServerControlProps) {
  const { empty_label, kind, label } = control
  const [typed, setTyped] = useState('')
  // Entries are removed by position, so of two equal ones it is clear which was pressed.
  const entries = entriesOf(control)

  // The field is cleared before the save, ready for the next word. If 'abc' is refused it comes
  // back, but an 'x' typed in the meantime stays.
  async function add(event: FormEvent) {
    event.preventDefault()
    if (locked) return
    // Nothing is sent when addEntry gives nothing to save, though the field is cleared all the
    // same.
    const wanted = addEntry(control, typed)
    setTyped('')
    // Nobody has to type a word twice, unless there is another one by now.
    if (wanted && !(await onChange(wanted))) setTyped(now => now || typed)
  }
  return (
    <Titled control={control}>
      {entries.length > 0 ? (
        <div className={styles.chips}>
          {entries.map((entry, index) => (
            <FilterChip
              key={`${entry} ${index}`}
              size="sm"
              label={String(entry)}
              accessibilityLabel={`Fjern ${entry} fra ${label}`}
              onPress={() => void onChange(removeEntry(control, index))}
            >
              <span>✕</span>
            </FilterChip>
          ))}
        </div>
      ) : (
        empty_label && <Text as="p" size="secondary" tone="muted">{empty_label}</Text>
      )}
      <form onSubmit={add}>
        <TextField
          aria-label={`Legg til i ${label}`}
          placeholder="Legg til, og trykk enter"
          inputMode={kind === 'numbers' ? 'numeric' : undefined}
          readOnly={locked}
          value={typed}
          onChange={setTyped}
        />
      </form>
    </Titled>
  )
}
