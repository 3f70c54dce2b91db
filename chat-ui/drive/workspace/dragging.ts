/** Documents that are dragged inside the workspace, as opposed to files of the machine. */
import { useState, type DragEvent } from 'react'

const DRAG_TYPE = 'application/x-zelto-drive-files'

export const isInternalDrag = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes(DRAG_TYPE)

export function startFileDrag({ dataTransfer }: DragEvent, fileIds: readonly string[]): void {
  dataTransfer.setData(DRAG_TYPE, JSON.stringify(fileIds))
  dataTransfer.effectAllowed = 'move'
}

/** Lets a folder take dragged documents. What comes from outside passes through to the workspace. */
export function useFolderDrop(onDrop: (fileIds: string[]) => void) {
  const [isOver, setOver] = useState(false)
  return {
    isOver,
    target: {
      onDragOver(event: DragEvent) {
        if (!isInternalDrag(event)) return
        event.preventDefault()
        event.stopPropagation()
        event.dataTransfer.dropEffect = 'move'
        setOver(true)
      },
      onDragLeave: () => setOver(false),
      onDrop(event: DragEvent) {
        setOver(false)
        if (!isInternalDrag(event)) return
        event.preventDefault()
        event.stopPropagation()
        const fileIds = readFileIds(event.dataTransfer.getData(DRAG_TYPE))
        if (fileIds) onDrop(fileIds)
      },
    },
  }
}

function readFileIds(text: string): string[] | null {
  try {
    const ids: unknown = JSON.parse(text)
    return Array.isArray(ids) && ids.every(id => typeof id === 'string') ? ids : null
  } catch {
    return null
  }
}
