import { useEffect, useState } from 'react'

import { errorText } from '@/bridge'
import { Button } from '@/ui/button'
import { Checkbox } from '@/ui/checkbox'
import { Dialog } from '@/ui/dialog'
import { Loading } from '@/ui/empty-state'
import { Field } from '@/ui/field'
import { toast } from '@/ui/notices'
import { Segments } from '@/ui/segments'
import { Select } from '@/ui/select'
import { useDialogState } from '@/ui/use-dialog-state'
import { listed } from '@/ui/words'

import { useTeamStore, vaultName } from '../account/team-store'
import { folderChoices } from '../hosts/search'
import { foldersOf } from '../hosts/of-vault'
import { useHosts } from '../hosts/store'
import { nameOf } from '../shares/entries'
import { useSyncStatus } from '../sync/status'
import { useTeamDetails } from '../teams/store'
import { Choice } from './choice'
import { planCopy, type Plan, type Wish } from './plan'
import { otherVaults, whyNotInto, type Vault } from './rights'
import { runCopy } from './run'
import { askToCopy, type Asked } from './store'
import { amountOf, outcomeOf } from './words'

const close = () => askToCopy(undefined)

/** Stands for null among the options of a `Select`, whose values are texts. */
const none = '-'
const chosenIn = (value: string) => (value === none ? null : value)

export default function CopyDialog({
  asked,
  onShow,
}: {
  asked: Asked
  /** Takes the person to the entries in their new vault. */
  onShow: (vault: Vault, ids: readonly string[]) => void
}) {
  const { from } = asked
  const [targets] = useState(() => otherVaults(from).filter(vault => !whyNotInto(vault)))
  const [wish, setWish] = useState<Wish>(() => {
    const to = asked.to === undefined ? targets[0]! : asked.to
    return { ids: asked.ids ?? [], isMove: asked.isMove ?? false, ...placeIn(to) }
  })
  const { saving, error, setError, handleSubmit } = useDialogState({ isOpen: true, onDone: close })
  const { plan, failure, isCurrent } = usePlan(wish)
  const folders = useHosts(({ folders }) => folders)
  const hasHosts = useHosts(({ hosts, folders }) => wish.ids.some(id => hosts.has(id) || folders.has(id)))
  const { to, ids, isMove, folderId, withSignIn } = wish
  const change = (part: Partial<Wish>) => {
    if (saving) return
    setWish({ ...wish, ...part })
    setError('')
  }
  const isPossible = isCurrent && plan !== undefined && !plan.refusal && plan.entries.length > 0

  const submit = () =>
    isPossible &&
    handleSubmit(async () => {
      try {
        const { entries, newIds } = await runCopy(plan)
        toast.success(outcomeOf(entries, to, Boolean(useSyncStatus.getState().failure)), {
          action: {
            label: 'Show',
            onClick: () =>
              onShow(
                to,
                ids.flatMap(id => newIds.get(id) ?? []),
              ),
          },
        })
      } catch (failure) {
        setWish({ ...wish }) // what has changed shows in a new plan
        throw failure
      }
    })

  const action = isMove ? 'Move' : 'Copy'
  return (
    <Dialog
      open
      onOpenChange={() => saving || close()}
      title={
        asked.ids ? (
          <>
            {action}{' '}
            {ids.length === 1 ? (
              <bdi>{folders.get(ids[0]!)?.name ?? nameOf(ids[0]!)}</bdi>
            ) : (
              `${ids.length} entries`
            )}
          </>
        ) : (
          `Copy from your vault to ${vaultName(to)}`
        )
      }
      error={error || failure || plan?.refusal}
      onSubmit={submit}
      buttons={
        <>
          <Button disabled={saving} onClick={close}>
            Cancel
          </Button>
          <Button type="submit" variant="primary" busy={saving} disabled={!isPossible}>
            {action}
          </Button>
        </>
      }
    >
      {asked.ids && asked.isMove === undefined && (
        <Segments
          label="Copy or move"
          value={action}
          onChange={action => change({ isMove: action === 'Move' })}
          options={[
            { value: 'Copy', label: 'Copy' },
            { value: 'Move', label: 'Move' },
          ]}
        />
      )}
      {!asked.ids && <Choice vault={from} ids={ids} onChange={ids => change({ ids })} onEnter={submit} />}
      {asked.ids && (
        <div className="grid grid-cols-2 gap-3">
          <Field label="To" className={hasHosts ? undefined : 'col-span-2'}>
            <Select
              value={to ?? none}
              onChange={vault => change(placeIn(chosenIn(vault)))}
              options={targets.map(vault => ({ value: vault ?? none, label: vaultName(vault) }))}
            />
          </Field>
          {hasHosts && (
            <Field label="Folder">
              <Select
                value={folderId ?? none}
                onChange={id => change({ folderId: chosenIn(id) })}
                options={[
                  { value: none, label: 'Hosts' },
                  ...folderChoices(foldersOf(folders, to), folderId),
                ]}
              />
            </Field>
          )}
        </div>
      )}
      {hasHosts && (
        <div>
          <Checkbox checked={withSignIn} onChange={withSignIn => change({ withSignIn })}>
            With passwords, keys and identities
          </Checkbox>
          <p className="pl-6 text-sm text-muted-foreground">
            {to
              ? `Without them, everybody${isMove ? ' else' : ''} is asked when connecting. Notes go along.`
              : `Without them, you are asked when connecting${isMove ? ' from another device' : ''}.`}
          </p>
        </div>
      )}
      {ids.length > 0 && !failure && !plan?.refusal && <Summary plan={plan} />}
    </Dialog>
  )
}

/** Passwords and keys go to a team only when the person says so, and anew for each team that they choose. */
const placeIn = (to: Vault) => ({ to, folderId: null, withSignIn: to === null })

/** While a new plan is made, the last one stays in sight, and nothing can be done. */
function usePlan(wish: Wish) {
  const [made, setMade] = useState<{ wish?: Wish; plan?: Plan; failure?: string }>({})
  const teams = useTeamStore(({ teams }) => teams) // their policies decide what the plan allows
  const chains = useTeamDetails(({ chains }) => chains) // these tell who will read the entries
  useEffect(() => {
    if (wish.ids.length === 0) return
    let isWanted = true
    planCopy(wish).then(
      plan => isWanted && setMade({ wish, plan }),
      failure => isWanted && setMade({ wish, failure: errorText(failure) }),
    )
    return () => void (isWanted = false)
  }, [wish, teams, chains])
  return { ...made, isCurrent: made.wish === wish }
}

/** What goes to the other vault, who will read it there, and what else the person should know before. */
function Summary({ plan }: { plan: Plan | undefined }) {
  if (!plan) return <Loading text="Looking at what they need" />
  const { entries, readers, remarks } = plan
  const along = entries.filter(({ comesAlong }) => comesAlong).map(({ name }) => name)
  return (
    <div role="status" className="flex flex-col gap-2 rounded-md bg-muted p-3 wrap-anywhere select-text">
      {entries.length > 0 && (
        <p className="font-medium">
          {amountOf(entries)}. {readers}
        </p>
      )}
      {along.length > 0 && <p>{`${listed(along)} ${along.length === 1 ? 'comes' : 'come'} along.`}</p>}
      {remarks.length > 0 && (
        <ul className="flex flex-col gap-1">
          {remarks.map(remark => (
            <li key={remark}>{remark}</li>
          ))}
        </ul>
      )}
    </div>
  )
}
