import type { Conversation, Message } from '../api/types.ts'
import { cutText } from '../text/cutting.ts'
import { quotedText } from '../text/markup.ts'
import { displayNameFromEmail } from '../text/names.ts'

/** The first fields of a new agent. */
export type AgentProposal = { name: string; instruction: string }

const MOST_OF_NAME = 40
const MOST_OF_QUOTE = 400
const MOST_NUMBERS = 5

/** Numbers of orders, invoices and the like, without the blanks that people put into them. */
export function referenceNumbersIn(text: string): string[] {
  const numbers = [...text.matchAll(/(?<!\w)\d[\d\s]{3,}\d(?!\w)/g)]
    .map(([stretch]) => stretch.replaceAll(/\s/g, ''))
    .filter(({ length }) => length >= 5 && length <= 20)
  return [...new Set(numbers)].slice(0, MOST_NUMBERS)
}

/** An agent that follows what a message is about. */
export function followUpAgentProposal(message: Message, conversation: Conversation): AgentProposal {
  const text = quotedText(message.body).trim().replaceAll(/\s+/g, ' ')
  const quote = text.length > MOST_OF_QUOTE ? `${cutText(text, MOST_OF_QUOTE)}…` : text
  const numbers = referenceNumbersIn(message.body)
  const sender = displayNameFromEmail(message.sender_email) || 'noen'
  const place = conversation.display_title || conversation.title || 'samtalen'
  return {
    name: numbers[0] ? `Følg med på ${numbers[0]}` : `Følg med: ${cutText(quote, MOST_OF_NAME)}`,
    instruction: [
      'Følg med på det denne meldingen handler om, og si fra her når noe endrer seg.',
      subjectOf(numbers),
      `${sender} skrev i ${place}: «${quote}»`,
      'Ta med hva som er endret og hvor du fant det. Si bare fra når noe faktisk er endret.',
    ].join('\n'),
  }
}

function subjectOf(numbers: readonly string[]): string {
  if (numbers.length === 0) return 'Finn ut hvilken ordre, kunde eller sak det gjelder før du melder fra.'
  const [label, what] = numbers.length === 1 ? ['nummeret', 'hva det er'] : ['numrene', 'hva de er']
  return `Det gjelder ${label} ${numbers.join(', ')}. Slå opp ${what} i selskapet før du melder fra.`
}
