/** The chat window's own colour, which shows wherever its page has not painted yet: the page's background. */
export function windowBackground(dark: boolean): string {
  return dark ? '#111819' : '#fcfcf8'
}
