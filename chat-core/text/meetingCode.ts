/** The code of the first meeting link in a text, on the web or in the app. */
export function meetingCodeFromText(text: string): string | null {
  return /\/mote\/([a-z\d]{6,16})\b/i.exec(text)?.[1]?.toLowerCase() ?? null
}

/** What somebody has typed or pasted to join by. Whether there is such a meeting is for the server to say. */
export const typedMeetingCode = (text: string): string => text.trim().toLowerCase().replace(/^.*\/mote\//s, '')
