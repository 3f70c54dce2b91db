import { useEffect, useMemo } from 'react'
import { useStore } from 'zustand'
import type { DriveFilters, DriveGrant } from '../../../chat-core/api/driveRecords.ts'
import { uploaderChoices } from '../../../chat-core/drive/filters.ts'
import { useDrive, useStores } from '../../stores.tsx'
import { useShownList, useView } from './shownList.ts'

/** What the shown list is narrowed to. The search in all rooms has its own. */
export function useFilters() {
  const { driveSort, driveViews } = useStores()
  const isSearch = useView() === 'search'
  const roomFilters = useStore(driveSort, state => state.filters)
  const searchFilters = useStore(driveViews, state => state.filters)
  const filters = isSearch ? searchFilters : roomFilters
  function apply(next: DriveFilters) {
    if (isSearch) driveViews.getState().search(driveViews.getState().query, next)
    else driveSort.getState().setFilters(next)
  }
  return { filters, change: (changes: DriveFilters) => apply({ ...filters, ...changes }), clear: () => apply({}) }
}

const noGrants: readonly DriveGrant[] = []

/** Who may have uploaded something, and what the listed records tell of people's names on the way. */
export function usePeople() {
  const { driveSpaceGrants, driveUserNames } = useStores()
  const files = useShownList(list => list.files)
  const spaceId = useDrive(state => state.spaceId)
  // Known once somebody has looked at the settings of the room.
  const grants = useStore(driveSpaceGrants, state => (state.targetId === spaceId ? state.grants : noGrants))
  const names = useStore(driveUserNames, state => state.names)
  useEffect(() => {
    driveUserNames.getState().learn(files.map(file => [file.shared_by_user_id, file.shared_by]))
  }, [driveUserNames, files])
  return useMemo(() => uploaderChoices(files, grants, names), [files, grants, names])
}
