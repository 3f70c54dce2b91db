import type { AgentTemplate } from '../../chat-core/api/agents.ts'
import { classes, Pressable, ScrollArea, Text } from '../kit/index.ts'
import styles from './agents.module.css'

/** Ready-made tasks for an agent, and last the choice to write one. */
export function AgentTemplatePicker({ templates, selected, disabled, onPick }: {
  templates: readonly AgentTemplate[]
  selected: string
  disabled: boolean
  onPick: (template: AgentTemplate | null) => void
}) {
  const isKnown = templates.some(({ key }) => key === selected)
  const draw = (name: string, summary: string, isChosen: boolean, template: AgentTemplate | null) => (
    <Pressable
      key={template?.key ?? ''}
      className={classes(styles.template, isChosen && styles.chosen)}
      aria-label={name}
      aria-pressed={isChosen}
      hint={summary}
      disabled={disabled}
      onPress={() => onPick(template)}
    >
      <Text as="div" lines={1} weight="600">{name}</Text>
      <Text as="div" size="meta" tone="muted" lines={2}>{summary}</Text>
    </Pressable>
  )
  return (
    <div role="group" aria-label="Start med en mal">
      <Text as="div" weight="500" size="secondary" aria-hidden>Start med en mal</Text>
      <ScrollArea horizontal className={styles.templates}>
        {templates.map(template =>
          draw(template.name, template.instruction.split('\n')[0]!, template.key === selected, template))}
        {draw('Egen instruks', 'Skriv selv hva agenten skal følge med på.', !isKnown, null)}
      </ScrollArea>
    </div>
  )
}
