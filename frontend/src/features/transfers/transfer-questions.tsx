import { useRef } from 'react'

import { foldersToDecide, nextQuestion } from './actions'
import { ConflictDialog } from './conflict-dialog'
import { useRevision } from './ledger'
import { UnsendableDialog } from './unsendable-dialog'

/** What transfers ask the person, one question at a time. */
export function TransferQuestions() {
  useRevision()
  const job = nextQuestion()
  const folders = foldersToDecide()
  // The question that shows stays until it is answered, though one of the other kind may come meanwhile.
  const isAboutFolders = useRef(false)
  isAboutFolders.current = folders.length > 0 && (isAboutFolders.current || !job)
  if (isAboutFolders.current) return <UnsendableDialog key={folders[0]!.id} folders={folders} />
  return job && <ConflictDialog oldest={job} />
}
