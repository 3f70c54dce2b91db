import { useEffect, useRef, useState, type DragEvent } from 'react'
import type { PickedFile } from '../../../chat-core/api/types.ts'
import { filesFromTransfer, FOLDER_REFUSED, holdsFolder } from '../../../chat-core/attachments/transfer.ts'
import { isInternalDrag } from './dragging.ts'

const refusalMs = 3500

/** Lets the workspace take files of the machine. `accepts`: there is a place for them now. */
export function useFileDrop({ accepts, onFiles }: { accepts: boolean; onFiles: (files: PickedFile[]) => void }) {
  const [isDragging, setDragging] = useState(false)
  const [refused, setRefused] = useState<string | null>(null)
  /** Every element that the pointer enters tells it anew. */
  const depth = useRef(0)
  useEffect(() => {
    if (!refused) return
    const timer = setTimeout(() => setRefused(null), refusalMs)
    return () => clearTimeout(timer)
  }, [refused])

  const isOutside = (event: DragEvent) => event.dataTransfer.types.includes('Files') && !isInternalDrag(event)
  const end = () => {
    depth.current = 0
    setDragging(false)
  }
  return {
    isDragging: isDragging && accepts,
    refused,
    area: {
      onDragEnter(event: DragEvent) {
        if (!isOutside(event)) return
        depth.current += 1
        setDragging(true)
      },
      onDragLeave(event: DragEvent) {
        if (!isOutside(event)) return
        depth.current = Math.max(0, depth.current - 1)
        if (depth.current === 0) end()
      },
      onDragOver(event: DragEvent) {
        if (!isOutside(event)) return
        event.preventDefault()
        event.stopPropagation()
        event.dataTransfer.dropEffect = accepts ? 'copy' : 'none'
      },
      onDrop(event: DragEvent) {
        if (!isOutside(event)) return
        event.preventDefault()
        event.stopPropagation()
        end()
        if (!accepts) return
        // What was dropped can be read now, and not any more after a wait.
        if (holdsFolder(event.dataTransfer)) return setRefused(FOLDER_REFUSED)
        const files = filesFromTransfer(event.dataTransfer)
        if (files.length > 0) onFiles(files)
      },
    },
  }
}
