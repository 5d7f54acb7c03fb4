import { CircleAlert, FileSearch, FolderOpen } from 'lucide-react'
import { useEffect, useMemo, useRef, useState } from 'react'

import { callCommand, errorText } from '@/bridge'
import type { SshConfigScan } from '@/bridge/commands.gen'
import { Button } from '@/ui/button'
import { CutText } from '@/ui/cut-text'
import { Dialog } from '@/ui/dialog'
import { EmptyState, Loading } from '@/ui/empty-state'
import { reportFailure, toast } from '@/ui/notices'
import { useDialogState } from '@/ui/use-dialog-state'
import { counted } from '@/ui/words'

import { ownOf, vaultName } from '../account/team-store'
import type { Host } from '../hosts/types'
import { useVault } from '../records/vault-store'
import { whileWorking } from '../records/work'
import { HostTicks } from './host-ticks'
import { KeysRefused, runImport } from './import'
import { KeyRow } from './key-row'
import { planImport, type Choices, type Known } from './plan'
import { Remarks } from './remarks'

interface Entered extends Choices {
  passphrases: ReadonlyMap<string, string>
  refusals: ReadonlyMap<string, string>
}

const nothingEntered: Entered = {
  ticks: new Map(),
  keys: new Map(),
  passphrases: new Map(),
  refusals: new Map(),
}

/** Reads the SSH configuration at that path, or without one the user's own. */
function useScan(file: { path?: string }) {
  const [read, setRead] = useState<{ file: object; scan?: SshConfigScan; failure?: string }>()
  useEffect(() => {
    let isWanted = true
    callCommand('ssh_config_scan', file).then(
      scan => isWanted && setRead({ file, scan }),
      failure => isWanted && setRead({ file, failure: errorText(failure) }),
    )
    return () => void (isWanted = false)
  }, [file])
  return read?.file === file ? read : undefined
}

export default function ImportDialog({
  hosts,
  onClose,
  ...shown
}: {
  /** The hosts of the vault that is shown: that of the team `teamId`, or with null the personal one. */
  hosts: readonly Host[]
  teamId: string | null
  folderId: string | null
  onClose: () => void
}) {
  // A notice can show another vault while the dialog is open: the keys may not be meant for that.
  const [{ teamId, folderId }] = useState(shown)
  const [file, setFile] = useState<{ path?: string }>({})
  const [entered, setEntered] = useState(nothingEntered)
  // What the vault had when the dialog opened: else the rows would turn to "already here" while the import ends.
  const [known] = useState<Known>(() => ({
    hosts: ownOf(hosts, teamId),
    keys: ownOf(useVault.getState().entries.values(), teamId),
  }))
  const { saving, error, setError, handleSubmit } = useDialogState({ isOpen: true, onDone: onClose })
  const { scan, failure } = useScan(file) ?? {}
  const { ticks, keys, passphrases, refusals } = entered
  const plan = useMemo(
    () => scan && planImport(scan, known, { ticks, keys }, teamId),
    [scan, known, ticks, keys, teamId],
  )
  const count = plan?.hosts.length ?? 0
  const body = useRef<HTMLDivElement>(null)

  useEffect(() => body.current?.querySelector<HTMLElement>('[role=listbox]')?.focus(), [scan])
  useEffect(() => {
    const refused = body.current?.querySelector<HTMLInputElement>('[aria-invalid]')
    refused?.focus()
    refused?.select()
  }, [refusals])

  const enter = (part: Partial<Entered>) => saving || setEntered({ ...entered, ...part })
  const close = () => saving || onClose()
  const home = scan?.defaultPath.replace(/\.ssh\/config$/, '')
  const shownPath = (path: string) => (home && path.startsWith(home) ? `~/${path.slice(home.length)}` : path)

  const chooseFile = async () => {
    const path = await callCommand('plugin:dialog|open', {
      options: { title: 'Choose an SSH configuration', defaultPath: '~/.ssh' },
    })
    if (typeof path !== 'string') return
    setFile({ path })
    setEntered(nothingEntered)
    setError('')
  }

  const submit = () =>
    plan &&
    count > 0 &&
    handleSubmit(async () => {
      try {
        await whileWorking(() => runImport(plan, passphrases, { teamId, folderId }))
        toast.success(`${counted(count, 'host')} imported`)
      } catch (failure) {
        const isAboutKeys = failure instanceof KeysRefused
        setEntered(entered => ({ ...entered, refusals: isAboutKeys ? failure.reasons : new Map() }))
        throw isAboutKeys ? failure : new Error(`Nothing was imported. ${errorText(failure)}`)
      }
    })

  return (
    <Dialog
      open
      onOpenChange={close}
      title="Import from an SSH configuration"
      // The dialog hangs from the top: centred, it would move when remarks unfold.
      className="top-[calc(var(--header-height)+16px)]! w-220 translate-y-0!"
      error={error}
      onSubmit={submit}
      buttons={
        <>
          <Button disabled={saving} onClick={close}>
            Cancel
          </Button>
          <Button type="submit" variant="primary" busy={saving} disabled={count === 0}>
            {count > 0 ? `Import ${counted(count, 'host')}` : 'Import'}
          </Button>
        </>
      }
    >
      <div ref={body} className="contents">
        <div className="-mt-2 flex items-center gap-3">
          <CutText className="grow font-terminal text-sm text-muted-foreground">
            {shownPath(scan?.configPath ?? file.path ?? '~/.ssh/config')}
          </CutText>
          <Button
            icon={FolderOpen}
            disabled={saving}
            onClick={() => void chooseFile().catch(reportFailure('Could not choose a file'))}
          >
            Other file…
          </Button>
        </div>
        {plan && plan.rows.length > 0 ? (
          <HostTicks
            rows={plan.rows}
            onTick={(rows, isTicked) =>
              enter({ ticks: new Map([...ticks, ...rows.map(({ alias }) => [alias, isTicked] as const)]) })
            }
            onEnter={submit}
          />
        ) : (
          <div className="flex min-h-40 shrink-0">
            <NoRows scan={scan} failure={failure} onRetry={() => setFile({ ...file })} />
          </div>
        )}
        {plan && plan.keys.length > 0 && (
          <div className="flex max-h-48 shrink-0 flex-col gap-2 overflow-y-auto border-t border-border pr-1 pt-4 pb-1">
            {teamId && (
              <p className="text-sm text-muted-foreground">
                All members of <bdi>{vaultName(teamId)}</bdi> can read the keys that you import.
              </p>
            )}
            {plan.keys.map(key => (
              <KeyRow
                key={key.path}
                file={key}
                passphrase={passphrases.get(key.path) ?? ''}
                refusal={refusals.get(key.path)}
                isLeftOut={plan.isLeftOut(key)}
                onPassphrase={text => enter({ passphrases: new Map(passphrases).set(key.path, text) })}
                onLeaveOut={isLeftOut => enter({ keys: new Map(keys).set(key.path, !isLeftOut) })}
              />
            ))}
          </div>
        )}
        {scan && plan && <Remarks scan={scan} plan={plan} shownPath={shownPath} />}
      </div>
    </Dialog>
  )
}

function NoRows({
  scan,
  failure,
  onRetry,
}: {
  scan: SshConfigScan | undefined
  failure: string | undefined
  onRetry: () => void
}) {
  if (failure !== undefined)
    return (
      <EmptyState
        icon={CircleAlert}
        title="Could not read the configuration"
        text={failure}
        action={<Button onClick={onRetry}>Try again</Button>}
      />
    )
  if (!scan) return <Loading text="Reading the configuration" />
  return (
    <EmptyState
      icon={FileSearch}
      title={scan.exists ? 'This configuration names no hosts' : 'No configuration found'}
      text="If your hosts are in another file, choose that one."
    />
  )
}
