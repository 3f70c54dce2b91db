/** A text without line breaks, and with single blanks. */
export const inOneLine = (text: string | null | undefined): string => (text ?? '').replace(/\s+/g, ' ').trim()
