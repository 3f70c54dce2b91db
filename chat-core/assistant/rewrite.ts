/** What the assistant can do with a text before it is sent. Each is one question, and the draft goes along with it. */

export type RewritePreset = { key: string; label: string; instruction: string }

export const rewritePresets: readonly RewritePreset[] = [
  {
    key: 'tidy',
    label: 'Rydd opp',
    instruction: 'Rett stavefeil og tegnsetting, og del teksten i setninger.'
      + ' Behold ordvalget og tonen: dette er ikke en omskriving.',
  },
  {
    key: 'short',
    label: 'Kortere',
    instruction: 'Gjør teksten kortere uten å miste noe som betyr noe. Kutt høflighetsfraser før innhold.',
  },
  {
    key: 'polite',
    label: 'Høfligere',
    instruction: 'Gjør teksten vennligere og mer profesjonell, som om den var skrevet til en kunde.'
      + ' Legg ikke til løfter, unnskyldninger eller frister som ikke står der.',
  },
  {
    key: 'english',
    label: 'Til engelsk',
    instruction: 'Oversett teksten til engelsk. Behold tonen og lengden,'
      + ' og la egennavn, ordrenumre og beløp stå som de er.',
  },
]

const fewestLetters = 12
const mostLetters = 4000

export function canRewrite(draft: string): boolean {
  const { length } = draft.trim()
  return length >= fewestLetters && length <= mostLetters
}

export const rewritePrompt = (draft: string, { instruction }: RewritePreset): string => [
  `Skriv om meldingen nedenfor. ${instruction}`,
  'Svar bare med den ferdige teksten, uten innledning, forklaring eller anførselstegn rundt.',
  'Legg ikke til opplysninger, tall, navn eller løfter som ikke står i utkastet.',
  'La adresser, lenker og navn som begynner med @, stå tegn for tegn som de er. Det samme gjelder kode mellom ```.',
  'Behold språket i utkastet, med mindre du ble bedt om å oversette.',
  '',
  'Utkastet:',
  draft.trim(),
].join('\n')

/** Models like to wrap what they were asked for. */
const wrappings = [/^```[a-z]*\n((?:(?!```)[^])*)```$/i, /^"([^"]*)"$/, /^«([^«»]*)»$/]

/** The text alone, without a wrapping that the draft didn't have. */
export function cleanRewriteAnswer(answer: string, draft = ''): string {
  const added = wrappings.filter(wrapping => !wrapping.test(draft.trim()))
  return added.reduce((text, wrapping) => (wrapping.exec(text)?.[1] ?? text).trim(), answer.trim())
}
