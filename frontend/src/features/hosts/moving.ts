import { reportFailure } from '@/ui/notices'
import { useDropTarget } from '@/ui/use-drop-target'

import { canMove, moveRecords } from './folders'

export const move = (ids: readonly string[], folderId: string | null) =>
  void moveRecords(ids, folderId).catch(reportFailure('Could not move to the folder'))

// The web view tells what is dragged only when it is dropped, too late to say where it may go.
let dragged: readonly string[] = []

export const setDragged = (ids: readonly string[]) => void (dragged = ids)

/** For whatever stands for a folder: hosts and folders can be dropped on it. */
export const useFolderTarget = (folderId: string | null) =>
  useDropTarget(
    () => dragged.length > 0 && canMove(dragged, folderId),
    () => move(dragged, folderId),
  )
