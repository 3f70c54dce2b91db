const LONGEST = 100

/**
 * A text that the database can compare byte by byte and that puts names in Norwegian order: letters after digits,
 * æ, ø and å last, numbers by their value.
 */
export function nameKey(name: string): string {
  return (
    name
      .slice(0, LONGEST * 2)
      .toLocaleLowerCase('nb')
      .normalize('NFC')
      .replaceAll(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
      .trim()
      // These three stand behind `z`.
      .replaceAll(/[æä]/g, '{')
      .replaceAll(/[øö]/g, '|')
      .replaceAll(/å|aa/g, '}')
      .normalize('NFD')
      .replaceAll(/\p{M}/gu, '')
      // A longer number is a greater one.
      .replaceAll(/\d+/g, digits => {
        const number = digits.replace(/^0+(?=.)/, '')
        return String.fromCharCode(48 + Math.min(number.length, 40)) + number
      })
      .slice(0, LONGEST)
  )
}

export function foldCase(text: string): string {
  return text.toLocaleLowerCase('nb').normalize('NFC')
}
