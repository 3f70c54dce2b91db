/** A text without line breaks. What else it is spaced with stays as it was typed. */
export const inOneLine = (text: string | null | undefined): string => (text ?? '').replace(/[\r\n\u2028\u2029]+/g, ' ').trim()
