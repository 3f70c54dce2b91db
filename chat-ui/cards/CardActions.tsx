import type { CardAction } from '../../chat-core/cards/actions.ts'
import { Column, Row } from '../kit/index.ts'
import { useOpenLink } from '../openLink.ts'
import { CardButton, type CardButtonProps } from './controls.tsx'
import { PostActionButton } from './PostActionButton.tsx'

type ActionOf<Kind> = Extract<CardAction, { kind: Kind }>

/** What the place around a card can do for it. A button whose handler is missing can't be pressed. */
export type CardHandlers = {
  /** Something was done on the server. Gets the text that says so. */
  onActed?: (receipt: string) => void
  onTask?: (action: ActionOf<'task'>) => void
  onSettings?: (action: ActionOf<'settings'>) => void
  onPrompt?: (action: ActionOf<'prompt'>) => void
  /** Whom the card is about, unless it is the selected company. */
  company?: string
  /** The heading of the card. */
  about?: string
}

/** The buttons of a card share a row; what can do harm stands below it. */
export function CardActions({ items, ...handlers }: { items: readonly CardAction[] } & CardHandlers) {
  const isDangerous = ({ kind, style }: CardAction) => style === 'danger' && kind !== 'link'
  const row = items.filter(action => !isDangerous(action))
  return (
    <Column gap="sm">
      {row.length > 0 && (
        <Row wrap gap="sm" align="flex-start">
          {row.map((action, index) => (
            <CardActionView key={index} action={action} grow={row.length > 1} {...handlers} />
          ))}
        </Row>
      )}
      {items.filter(isDangerous).map((action, index) => (
        <Row key={index} wrap gap="sm" align="flex-start">
          <CardActionView action={action} grow {...handlers} />
        </Row>
      ))}
    </Column>
  )
}

export type CardActionViewProps = { action: CardAction; grow?: boolean } & CardHandlers

export function CardActionView({
  action, grow, onActed, onTask, onSettings, onPrompt, company, about,
}: CardActionViewProps) {
  const openLink = useOpenLink()
  if (action.kind === 'post') {
    return <PostActionButton {...{ action, grow, onActed, company, about }} />
  }
  const look = { title: action.title, kind: kindOf(action), grow }
  switch (action.kind) {
    case 'link':
      return <CardButton {...look} role="link" onPress={() => void openLink(action.url)} />
    case 'task':
      return <CardButton {...look} disabled={!onTask} onPress={() => onTask?.(action)} />
    case 'settings':
      return <CardButton {...look} disabled={!onSettings} onPress={() => onSettings?.(action)} />
    case 'prompt':
      return <CardButton {...look} disabled={!onPrompt} onPress={() => onPrompt?.(action)} />
  }
}

function kindOf({ kind, style }: CardAction): CardButtonProps['kind'] {
  if (style === 'danger' && kind !== 'link') return 'destructive'
  return style === 'primary' ? 'primary' : 'secondary'
}
