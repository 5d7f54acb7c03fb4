import { nextQuestion } from './actions'
import { ConflictDialog } from './conflict-dialog'
import { useRevision } from './ledger'

/** What transfers ask the person, one question at a time. */
export function TransferQuestions() {
  useRevision()
  const job = nextQuestion()
  return job && <ConflictDialog oldest={job} />
}
