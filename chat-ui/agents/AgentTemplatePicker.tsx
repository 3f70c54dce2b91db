import type { AgentTemplate } from '../../chat-core/api/agents.ts'
import { classes, Pressable, ScrollArea, Text, useRowInView } from '../kit/index.ts'
import styles from './agents.module.css'

/** Ready-made tasks for an agent, and last the choice to write one. */
export function AgentTemplatePicker({ templates, selected, disabled, onPick }: {
  templates: readonly AgentTemplate[]
  selected: string
  disabled: boolean
  onPick: (template: AgentTemplate | null) => void
}) {
  const isKnown = templates.some(({ key }) => key === selected)
  return (
    <div role="group" aria-label="Start med en mal">
      <Text as="div" weight="500" size="secondary" aria-hidden>Start med en mal</Text>
      <ScrollArea horizontal className={styles.templates}>
        {templates.map(template => (
          <Card
            key={template.key}
            name={template.name}
            summary={template.instruction.split('\n')[0]!}
            isChosen={template.key === selected}
            disabled={disabled}
            onPress={() => onPick(template)}
          />
        ))}
        <Card
          name="Egen instruks"
          summary="Skriv selv hva agenten skal følge med på."
          isChosen={!isKnown}
          disabled={disabled}
          onPress={() => onPick(null)}
        />
      </ScrollArea>
    </div>
  )
}

function Card({ name, summary, isChosen, disabled, onPress }: {
  name: string
  summary: string
  isChosen: boolean
  disabled: boolean
  onPress: () => void
}) {
  return (
    <Pressable
      ref={useRowInView(isChosen)}
      className={classes(styles.template, isChosen && styles.chosen)}
      aria-label={name}
      aria-pressed={isChosen}
      hint={summary}
      disabled={disabled}
      onPress={onPress}
    >
      <Text as="div" lines={1} weight="600">{name}</Text>
      <Text as="div" size="meta" tone="muted" lines={2}>{summary}</Text>
    </Pressable>
  )
}
