const LETTERS: Readonly<Record<string, string>> = {
  ø: 'o', æ: 'ae', å: 'a', ð: 'd', þ: 'th', ß: 'ss', ł: 'l', đ: 'd', ħ: 'h', ı: 'i',
}

/**
 * Makes texts comparable where every letter counts: «før» isn't «for». Names from a Mac, or from a PDF, may have their å in
 * two pieces.
 */
export const foldCase = (text: string): string => text.normalize('NFC').toLowerCase()

/** Makes texts comparable for a search: "Åse  Bjørnstad" and "ase bjornstad" become the same. */
export function foldForSearch(text: string): string {
  const lower = text.toLowerCase()
  // Most names and addresses have nothing to fold, and a search folds thousands of them.
  const plain = /[^ -~]/.test(lower)
    ? lower
        .replace(/[øæåðþßłđħı]/g, letter => LETTERS[letter]!)
        .normalize('NFD')
        .replace(/[\u0300-\u036f]/g, '')
    : lower
  return plain.replace(/\s+/g, ' ').trim()
}

/** The folded words of a text. */
export function searchWords(text: string): string[] {
  return foldForSearch(text).split(' ').filter(Boolean)
}
