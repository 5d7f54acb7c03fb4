import { useState } from 'react'

import { callCommand } from '@/bridge'
import { Button } from '@/ui/button'
import { Checkbox } from '@/ui/checkbox'
import { Dialog } from '@/ui/dialog'
import { Field, TextInput } from '@/ui/field'
import { useDialogState } from '@/ui/use-dialog-state'

import { forEach } from './actions'
import type { Browser } from './browser'
import { countOf } from '../sftp/format'
import { boxesOf, isMixed, modeOf, octalOf, parseOctal, withBox } from './permissions'
import { askServer } from '../sftp/store'
import { asRoot, entryAt, requireRole, type Entry } from './side'

const holders = ['Owner', 'Group', 'Others']
const rights = ['Read', 'Write', 'Execute']

const modeOfEntry = ({ permissions, isDir }: Entry) =>
  modeOf(permissions ?? (isDir ? 'rwxr-xr-x' : 'rw-r--r--'))

/** A link is listed with all nine bits, but a change applies to its target, so the dialog shows the target's bits. */
export const withTargetModes = (sessionId: string, entries: readonly Entry[]) =>
  Promise.all(
    entries.map(async entry => {
      const target = entry.permissions === 'rwxrwxrwx' ? await entryAt(sessionId, entry.path) : null
      return target ? { ...entry, permissions: target.permissions } : entry
    }),
  )

export function PermissionsDialog({
  browser,
  entries,
  onClose,
}: {
  browser: Browser
  entries: readonly Entry[]
  onClose: () => void
}) {
  const [boxes, setBoxes] = useState(() => boxesOf(entries.map(modeOfEntry)))
  const [octal, setOctal] = useState(octalOf(boxes))
  const [showsFault, setShowsFault] = useState(false)
  // The entries were read as this user, who may have another view of them than the next one.
  const [role] = useState(() => asRoot(browser.getState().side))
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true, onDone: onClose })
  const isSound = octal === octalOf(boxes) || parseOctal(octal) !== undefined

  const change = async (entry: Entry) => {
    const { side } = browser.getState()
    requireRole(side, role)
    const sessionId = side.sessionId!
    const { on: mode, kept } = boxes
    const listedUid = entry.uid ?? null
    return askServer(
      sessionId,
      callCommand('sftp_chmod', {
        sessionId,
        path: entry.path,
        mode,
        kept,
        listedUid,
        listedAsFile: !entry.isDir,
      }),
    )
  }
  const apply = async () => {
    await (entries.length === 1 ? change(entries[0]!) : forEach('change the permissions of', entries, change))
    await browser.readAgain()
  }

  const box = (holder: string, right: string, bit: number) => (
    <Checkbox
      checked={isMixed(boxes, bit) ? 'indeterminate' : (boxes.on & bit) !== 0}
      onChange={isOn => {
        const changed = withBox(boxes, bit, isOn)
        setBoxes(changed)
        setOctal(octalOf(changed))
      }}
    >
      <span className="sr-only">{`${holder}: ${right.toLowerCase()}`}</span>
    </Checkbox>
  )

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={`Permissions${role}`}
      description={
        <bdi className="block truncate">
          {entries.length === 1 ? entries[0]!.name : countOf(entries.length, 'item')}
        </bdi>
      }
      error={error}
      onSubmit={() => (isSound ? handleSubmit(apply) : setShowsFault(true))}
      buttons={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" variant="primary" busy={saving}>
            Change permissions
          </Button>
        </>
      }
    >
      <div className="flex items-start gap-6">
        <table className="w-72 shrink-0 table-fixed">
          <thead>
            <tr className="text-sm">
              <td />
              {rights.map(right => (
                <th key={right} scope="col" className="font-medium">
                  {right}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {holders.map((holder, row) => (
              <tr key={holder} className="h-9">
                <th scope="row" className="text-left font-normal">
                  {holder}
                </th>
                {rights.map((right, column) => (
                  <td key={right}>
                    <div className="ml-2 flex justify-center">
                      {box(holder, right, 0o400 >> (row * 3 + column))}
                    </div>
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
        <Field
          label="Octal"
          className="grow"
          error={showsFault && !isSound ? 'Three or four digits from 0 to 7.' : undefined}
        >
          <TextInput
            autoFocus
            className="font-mono"
            inputMode="numeric"
            placeholder={isMixed(boxes) ? 'Mixed' : undefined}
            value={octal}
            onFocus={event => event.target.select()}
            onBlur={() => setShowsFault(true)}
            onChange={({ target: { value } }) => {
              setOctal(value)
              setBoxes(parseOctal(value) ?? boxes)
              setShowsFault(false)
            }}
          />
        </Field>
      </div>
      <p className="text-sm text-muted-foreground">
        Special bits (set-user-ID, set-group-ID, sticky) stay as they are, unless you write four digits.
        {isMixed(boxes) && ' Where a box shows a dash, each item keeps what it has.'}
      </p>
    </Dialog>
  )
}
