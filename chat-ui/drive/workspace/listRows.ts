import { useImperativeHandle, useLayoutEffect, useMemo, useRef, type Ref, type RefObject } from 'react'
import { useStore } from 'zustand'
import type { DriveFile, DriveFolder } from '../../../chat-core/api/driveRecords.ts'
import { useStill } from '../../kit/index.ts'
import { useStores } from '../../stores.tsx'
import { useShownList } from './shownList.ts'

export type ListRow = { id: string; folder: DriveFolder; file?: undefined } | { id: string; file: DriveFile; folder?: undefined }

/** Folders come first. */
export function useListRows(): readonly ListRow[] {
  const files = useStill(useShownList(list => list.files))
  const folders = useStill(useShownList(list => list.folders))
  return useMemo(() => [
    ...folders.map(folder => ({ id: folder.folder_id, folder })),
    ...files.map(file => ({ id: file.file_id, file })),
  ], [folders, files])
}

/** The document at which Tab stops, and the rows that stay in the page wherever the person scrolls. */
export function useKeptRows(rows: readonly ListRow[]): { tabStop: string | undefined; kept: number[] } {
  const { driveSelection } = useStores()
  const anchor = useStore(driveSelection, state => state.anchor)
  const renaming = useStore(driveSelection, state => state.renaming?.id)
  const placeOf = (id: string | null | undefined) => (id ? rows.findIndex(row => row.id === id) : -1)
  const firstFile = rows.findIndex(row => row.file)
  const stop = anchor && placeOf(anchor) >= 0 ? placeOf(anchor) : firstFile
  return { tabStop: rows[stop]?.id, kept: [...new Set([stop, placeOf(renaming)])].filter(place => place >= 0) }
}

/** A document that leaves the list may have had the focus: the row at which Tab stops then gets it. */
export function useFocusInList(scroller: RefObject<HTMLElement | null>): void {
  const last = useRef<Element | null>(null)
  useLayoutEffect(() => {
    const element = scroller.current
    const isLost = document.activeElement === document.body && last.current?.isConnected === false
    if (isLost) element?.querySelector<HTMLElement>('[data-row][tabindex="0"]')?.focus({ preventScroll: true })
    last.current = element?.contains(document.activeElement) ? document.activeElement : null
  })
}

export type ListHandle = {
  /** Brings a document into view and gives it the focus. */
  reveal(fileId: string): void
}

/** `scrollTo` gets the row's place. */
export function useReveal(
  ref: Ref<ListHandle>,
  scroller: RefObject<HTMLElement | null>,
  rows: readonly ListRow[],
  scrollTo: (place: number) => void,
): void {
  useImperativeHandle(ref, () => ({
    reveal(fileId) {
      scrollTo(rows.findIndex(row => row.id === fileId))
      // Its row may only come into the page by that.
      requestAnimationFrame(() => {
        const row = scroller.current?.querySelector(`[data-file="${CSS.escape(fileId)}"] [data-row]`)
        if (row instanceof HTMLElement) row.focus({ preventScroll: true })
      })
    },
  }))
}
