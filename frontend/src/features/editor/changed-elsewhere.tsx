import { Button } from '@/ui/button'

import { PromptDialog } from '../prompts/prompt-dialog'
import { nameOf } from '../sftp/paths'
import { dropQuestion, load, save, type EditorFile } from './store'

/**
 * The question comes only once a save has looked at the file, when the person may be typing again. These keys must not
 * answer it, so it is a `PromptDialog`.
 */
export function ChangedElsewhere({ id, file }: { id: string; file: EditorFile }) {
  const isGone = file.question === 'gone'
  return (
    <PromptDialog
      onCancel={() => dropQuestion(id)}
      title={`Changed ${file.sessionId ? 'on the server' : 'in another program'} since you opened it`}
      description={
        <>
          <bdi className="wrap-anywhere">{nameOf(file.path)}</bdi>
          {isGone
            ? ' was deleted or moved. Overwriting puts your text in its place.'
            : ' is no longer the file that you began with. Overwriting drops what was changed there, loading it again drops your changes.'}
        </>
      }
      accept={
        <>
          {!isGone && <Button onClick={() => void load(id)}>Load again</Button>}
          <Button variant="destructive" onClick={() => void save(id, { overwrite: true })}>
            Overwrite
          </Button>
        </>
      }
    />
  )
}
