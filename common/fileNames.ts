/** They turn the direction of writing, so that "fdp.exe" behind one of them reads "exe.pdf". */
export const DIRECTION_MARKS = '\u202a\u202b\u202c\u202d\u202e\u2066\u2067\u2068\u2069'

const marks = new RegExp(`[${DIRECTION_MARKS}]`, 'g')

/** A name as people may see it, whoever gave it. */
export const withoutDirectionMarks = (name: string): string => name.replace(marks, '')
