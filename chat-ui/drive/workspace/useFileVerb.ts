/*
 * Binds the workspace's file verbs to what only the interface knows: whether the host can copy
 * text, and whether the window has room for the inspector.
 */
import { useCallback } from 'react'
import type { FileVerb } from '../../../chat-core/drive/verbs.ts'
import { useHost } from '../../host.tsx'
import { useStores } from '../../stores.tsx'
import { filesLayoutFor } from '../layout.ts'

export type RunFileVerb = (verb: FileVerb, fileIds: readonly string[]) => void

/** Answers the same function for as long as the workspace is shown. */
export function useFileVerb(): RunFileVerb {
  const { driveWorkspace } = useStores()
  const { copyText } = useHost()
  return useCallback((verb, fileIds) => {
    // Measured at each call, so a resized window counts although the callback stays the same.
    const hasInspector = filesLayoutFor(window.innerWidth).inspector
    void driveWorkspace.getState().runFileVerb(verb, fileIds, { copyText, hasInspector })
  }, [driveWorkspace, copyText])
}
