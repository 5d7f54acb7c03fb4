import { create } from 'zustand'

import { reportFailure } from '@/ui/notices'
import { useDropTarget } from '@/ui/use-drop-target'

import { canMove, moveRecords } from './folders'

export const move = (ids: readonly string[], folderId: string | null) =>
  void moveRecords(ids, folderId).catch(reportFailure('Could not move to the folder'))

interface Dragged {
  /** Of hosts and folders, or of keys and identities. */
  ids: readonly string[]
  /** Whether what is dragged may go to another folder. */
  isPlaceable: boolean
}

/** The web view tells what is dragged only when it is dropped, too late to say where it may go. */
export const useDragged = create<Dragged>(() => ({ ids: [], isPlaceable: false }))

export const setDragged = (ids: readonly string[], isPlaceable = false) =>
  useDragged.setState({ ids, isPlaceable })

/** Lets hosts and folders be dropped on whatever stands for this folder. */
export const useFolderTarget = (folderId: string | null) =>
  useDropTarget(
    () => {
      const { ids, isPlaceable } = useDragged.getState()
      return isPlaceable && ids.length > 0 && canMove(ids, folderId)
    },
    () => move(useDragged.getState().ids, folderId),
  )
