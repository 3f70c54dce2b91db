import { createStore, type StoreApi } from 'zustand/vanilla'
import type { DriveFilters } from '../api/driveRecords.ts'

type Sorting = { sort: string | null; dir: 'asc' | 'desc' | null }

/** How the folder's list is sorted and narrowed. It stays as it is when another account opens. */
export type DriveSortState = Sorting & {
  filters: DriveFilters
  /** By a field of the files. The same field again turns the order around. */
  sortBy(field: string): void
  clearSort(): void
  setFilters(filters: DriveFilters): void
  clearFilters(): void
}
export type DriveSortStore = StoreApi<DriveSortState>

/** `DriveStore` lists anew after each change. */
export function createDriveSortStore(): DriveSortStore {
  return createStore<DriveSortState>()((set, get) => ({
    sort: null,
    dir: null,
    filters: {},
    sortBy: field => set(nextSort(get(), field)),
    clearSort: () => set({ sort: null, dir: null }),
    setFilters: filters => set({ filters }),
    clearFilters() {
      if (hasDriveFilters(get().filters)) set({ filters: {} })
    },
  }))
}

export function nextSort({ sort, dir }: Sorting, field: string): Sorting {
  if (field === sort) return { sort, dir: dir === 'asc' ? 'desc' : 'asc' }
  return { sort: field, dir: field === 'name' || field === 'mime_type' ? 'asc' : 'desc' }
}

export const hasDriveFilters = ({ type, person, since }: DriveFilters) => Boolean(type || person || since)

/** What a request for a folder's list says of it. */
export const driveListParams = ({ sort, dir, filters }: DriveSortState) =>
  ({ sort, dir, filters: hasDriveFilters(filters) ? filters : null })
