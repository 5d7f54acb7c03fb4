import { Button } from '@/ui/button'
import { listed } from '@/ui/words'

import { PromptDialog } from '../prompts/prompt-dialog'
import { countOf } from '../sftp/format'
import { forgetRequests, uploadTheRest } from './actions'
import { textOf } from './rows'
import type { Request } from './types'

const mostNames = 3

/** Asks whether to upload folders without the links in them. */
export function UnsendableDialog({ folders }: { folders: Request[] }) {
  const isOne = folders.length === 1
  let links = 0
  let others = 0
  const names: string[] = []
  for (const { name, unsendable } of folders) {
    links += unsendable!.links
    others += unsendable!.others
    names.push(...unsendable!.names.map(path => (isOne ? path : `${name}/${path}`)))
  }
  const shown = names.slice(0, mostNames)
  const more = links + others - shown.length
  return (
    <PromptDialog
      title={
        <>
          {isOne ? <bdi>{folders[0]!.name}</bdi> : countOf(folders.length, 'folder')}{' '}
          {isOne ? 'contains' : 'contain'} {textOf({ links, others })}
        </>
      }
      description={
        <>
          velith uploads only files and folders. Upload the rest without{' '}
          <bdi>{listed(more > 0 ? [...shown, `${more} more`] : shown)}</bdi>?
        </>
      }
      accept={
        <Button variant="primary" onClick={() => uploadTheRest(folders)}>
          Upload the rest
        </Button>
      }
      onCancel={() => forgetRequests(folders)}
    />
  )
}
