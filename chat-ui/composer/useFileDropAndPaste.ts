import { useEffect, type RefObject } from 'react'
import type { ConversationRef } from '../../chat-core/api/types.ts'
import { filesFromTransfer, FOLDER_REFUSED, holdsFolder } from '../../chat-core/attachments/transfer.ts'
import { canTakeFocus } from '../kit/index.ts'
import { useStores } from '../stores.tsx'

/**
 * Files that are dropped on the window or pasted anywhere in it wait in the tray of the open conversation, whose `foot`
 * that is.
 */
export function useFileDropAndPaste(ref: ConversationRef, foot: RefObject<HTMLElement | null>, active: boolean): void {
  const { attachments, composer, notices } = useStores()
  useEffect(() => {
    if (!active) return
    const { setDragging } = composer.getState()
    /** A dialog or meeting over the conversation, and Nuvra beside it, have nothing to do with its files. */
    const isOverChat = ({ target }: Event) =>
      foot.current !== null
      && canTakeFocus(foot.current)
      && !(target instanceof Element && target.closest('[aria-modal], [role=dialog]'))

    function stage(event: Event, transfer: DataTransfer | null) {
      if (holdsFolder(transfer)) {
        event.preventDefault()
        return notices.getState().show({ key: 'folder', text: FOLDER_REFUSED, tone: 'error', retrying: false })
      }
      const files = filesFromTransfer(transfer)
      if (files.length === 0) return
      event.preventDefault()
      attachments.getState().stageFiles(files, { conversationId: ref })
    }
    function offer(event: DragEvent) {
      if (!carriesFiles(event)) return
      setDragging(isOverChat(event))
      if (!isOverChat(event)) return
      event.preventDefault()
      event.dataTransfer!.dropEffect = 'copy'
    }
    const listeners = {
      paste(event: ClipboardEvent) {
        if (!isOverChat(event) || isFormattedText(event.clipboardData)) return
        stage(event, event.clipboardData)
      },
      dragenter: offer,
      dragover: offer,
      dragleave(event: DragEvent) {
        // Between two elements of the page it names the next one.
        if (!event.relatedTarget) setDragging(false)
      },
      drop(event: DragEvent) {
        setDragging(false)
        if (carriesFiles(event) && isOverChat(event)) stage(event, event.dataTransfer)
      },
    }
    const entries = Object.entries(listeners) as [string, EventListener][]
    const stopDragging = () => setDragging(false)
    for (const [name, listener] of entries) document.addEventListener(name, listener)
    window.addEventListener('blur', stopDragging)
    return () => {
      for (const [name, listener] of entries) document.removeEventListener(name, listener)
      window.removeEventListener('blur', stopDragging)
      stopDragging()
    }
  }, [attachments, composer, notices, ref, foot, active])
}

const carriesFiles = (event: DragEvent) => event.dataTransfer?.types.includes('Files') === true

/** Spreadsheets and word processors add a picture of the text that was copied. */
const isFormattedText = (data: DataTransfer | null) =>
  data !== null && data.types.includes('text/html') && data.getData('text/plain').trim() !== ''
