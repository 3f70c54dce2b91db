/** What the code button puts into a text. */

export const CLOSING = '\n```'

export const codeFence = fence('', '')

/** An example of a card, to be written over. */
export const cardTemplate = fence('zelto-card', JSON.stringify({
  blocks: [
    {
      type: 'heading',
      eyebrow: 'Varsel',
      badge: 'Åpen',
      badgeTone: 'ok',
      title: 'Kundenavn AS',
      subtitle: 'Det kortet handler om',
      meta: 'Kunde 10020 · vbq_zelto_as',
      tone: 'warn',
    },
    {
      type: 'facts',
      layout: 'row',
      items: [
        { label: 'Utestående', value: '48 143 kr', hint: '6 poster' },
        { label: 'Forfalt', value: '0 kr' },
        { label: 'Grense', value: '250 000 kr', hint: '19 % brukt' },
      ],
    },
    { type: 'bullets', collapse: 2, items: ['Første punkt', 'Andre punkt', 'Tredje punkt'] },
    { type: 'note', text: 'NB: det kortet ikke gjør.', tone: 'warn' },
  ],
}, null, 2))

/** Puts a fence on lines of its own below the text. */
export function withFence(text: string, added: string): string {
  const before = text.trim()
  return before ? `${before}\n${added}` : added
}

function fence(language: string, content: string): string {
  return `\`\`\`${language}\n${content}${CLOSING}`
}
