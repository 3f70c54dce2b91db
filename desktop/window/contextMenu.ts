import type { ContextMenuParams, MenuEntry, Platform, WebContents } from '../platform.ts'

/** The menu for a right-click that the page leaves to us. Empty where it has nothing to offer. */
export function editContextMenu(
  { linkURL, misspelledWord, dictionarySuggestions, selectionText, isEditable, editFlags }: ContextMenuParams,
  contents: Pick<WebContents, 'replaceMisspelling' | 'session'>,
  clipboard: Pick<Platform['clipboard'], 'writeText'>,
): MenuEntry[] {
  const menu: MenuEntry[] = dictionarySuggestions
    .slice(0, 5)
    .map(word => ({ label: word, click: () => contents.replaceMisspelling(word) }))
  if (misspelledWord) {
    const learn = () => void contents.session.addWordToSpellCheckerDictionary(misspelledWord)
    menu.push({ label: 'Legg til i ordboken', click: learn }, { type: 'separator' })
  }
  if (linkURL) {
    menu.push({ label: 'Kopier lenke', click: () => void clipboard.writeText(linkURL) }, { type: 'separator' })
  }
  if (isEditable) {
    menu.push(
      { label: 'Klipp ut', role: 'cut', enabled: editFlags.canCut },
      { label: 'Kopier', role: 'copy', enabled: editFlags.canCopy },
      { label: 'Lim inn', role: 'paste', enabled: editFlags.canPaste },
      { type: 'separator' },
      { label: 'Marker alt', role: 'selectAll' },
    )
  } else if (selectionText.trim()) {
    menu.push({ label: 'Kopier', role: 'copy' })
  }
  return menu.at(-1)?.type === 'separator' ? menu.slice(0, -1) : menu
}
