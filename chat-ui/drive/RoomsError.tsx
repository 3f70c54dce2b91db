import { ErrorLine } from '../kit/index.ts'
import { useDrive, useStores } from '../stores.tsx'

/** What went wrong with the rooms, or else with the last change. An empty list has nothing to add to the former. */
export function RoomsError() {
  const { drive } = useStores()
  const spacesError = useDrive(state => state.spacesError)
  const actionError = useDrive(state => state.actionError)
  const retry = () => void Promise.all([drive.getState().refreshSpaces(), drive.getState().refresh()])
  return <ErrorLine inset text={spacesError ?? actionError} onRetry={spacesError ? retry : undefined} />
}
