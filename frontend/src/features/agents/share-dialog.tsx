import { Ban, Folder, Info, TriangleAlert, type LucideIcon } from 'lucide-react'
import { useState, type ReactNode } from 'react'

import { callCommand, errorText } from '@/bridge'
import type { AgentsSnapshot, RouteStop } from '@/bridge/commands.gen'
import { isAboutRule } from '@/bridge/failure-texts'
import { memberOf } from '@/bridge/readers'
import { Button } from '@/ui/button'
import { Dialog } from '@/ui/dialog'
import { Loading } from '@/ui/empty-state'
import { useDialogState } from '@/ui/use-dialog-state'
import { listed } from '@/ui/words'

import { teamOf, useTeamStore } from '../account/team-store'
import { addressText } from '../hosts/address'
import { folderPath } from '../hosts/folder-tree'
import { useHosts } from '../hosts/store'
import { RightsFields, withRule } from './rights-fields'
import { shareOf } from './shares'
import { applyChange, editShare, useAgents, type ShareTarget } from './store'
import { tellTree } from './tree'
import { commandLevels, fileLevels, rightsText, type Rights } from './words'

const close = () => editShare(undefined)

const least: Rights = { commands: 'ask', rules: [], files: 'none', filesAsRoot: false }

const rightsOf = ({ commands, rules, files, filesAsRoot }: Rights) => ({
  commands,
  rules,
  files,
  filesAsRoot,
})

/** What agents may do on a server, or on all that lie in a folder. */
export default function ShareDialog({ target }: { target: ShareTarget }) {
  const { state, error } = useAgents()
  if (state) return <Sharing state={state} target={target} />
  return (
    <Dialog open onOpenChange={close} title="AI agents" error={error}>
      {!error && <Loading />}
    </Dialog>
  )
}

function Sharing({ state, target }: { state: AgentsSnapshot; target: ShareTarget }) {
  const share = shareOf(state, target)
  const isHost = target.kind === 'host'
  const resolved = isHost ? memberOf(state.resolved, target.id) : undefined
  // Somebody else can change the route again just before the person confirms it. So the one that they read stays, and
  // the back end refuses it then.
  const [readRoute, setReadRoute] = useState(resolved?.leadsTo)
  if (!readRoute && resolved?.leadsTo) setReadRoute(resolved.leadsTo)
  const route = resolved?.leadsTo && readRoute
  const above = grantAbove(state, target)
  const grant = above?.blocked ? undefined : above
  const isSet = share.own !== undefined || share.isBlocked
  const inherited = isSet ? undefined : grant
  const stored = share.own ?? inherited

  // Until somebody changes the form, it shows the stored rights.
  const [draft, setDraft] = useState<Rights>()
  const rights = draft ?? rightsOf(stored ?? least)
  const [rule, setRule] = useState({ text: '', error: '' })
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true, onDone: close })
  const showsForm = !(isHost && inherited) || draft !== undefined

  const readAnew = async (failure: unknown) => {
    await applyChange(callCommand('agents_get_state')) // what shows here may still be the old route
    setReadRoute(undefined)
    throw failure
  }

  /** Nothing when the typed rule is refused. */
  async function addTypedRule(): Promise<Rights | undefined> {
    try {
      const added = withRule(rights, await callCommand('agents_normalize_rule', { rule: rule.text }))
      setDraft(added)
      setRule({ text: '', error: '' })
      return added
    } catch (failure) {
      setRule({ ...rule, error: errorText(failure) })
    }
  }
  async function save() {
    const wanted = rights.commands === 'allowlist' && rule.text.trim() ? await addTypedRule() : rights
    if (!wanted) return
    await handleSubmit(async () => {
      // Each save closes the agents' connections, so unchanged rights aren't saved again.
      if (!share.own || JSON.stringify(wanted) !== JSON.stringify(rightsOf(share.own)))
        await share.save(wanted, route).catch(readAnew)
    })
  }
  const confirm = async () => {
    await tellTree()
    await callCommand('agents_acknowledge_hosts', { hostIds: [target.id], route }).catch(readAnew)
  }
  const folderTakesOver = grant !== undefined && !share.isBlocked
  const stop = async () => {
    await share.stop()
    // Whoever chooses the folder's share for a server knows that it lies there.
    if (isHost && folderTakesOver) await confirm()
  }
  const refusalOf = (rule: string) => (isAboutRule(error, rule) ? error : undefined)
  const isUnderRule = rights.commands === 'allowlist' && rights.rules.some(refusalOf)

  return (
    <Dialog
      open
      onOpenChange={close}
      className="w-140!"
      title={
        <>
          AI agents {isHost ? 'on' : 'in'} <bdi>{share.name}</bdi>
        </>
      }
      description={`What agents may do on ${isHost ? 'this server' : 'every server in this folder and below it'}.`}
      error={isUnderRule ? '' : error}
      onSubmit={() => void save()}
      buttons={
        <>
          <div className="mr-auto flex gap-2">
            {isSet && (
              <Button onClick={() => void handleSubmit(stop)}>
                {share.isBlocked ? 'Unblock' : folderTakesOver ? "Use the folder's share" : 'Stop sharing'}
              </Button>
            )}
            {!share.isBlocked && <Button onClick={() => void handleSubmit(share.block)}>Block</Button>}
          </div>
          <Button autoFocus={!showsForm} onClick={close}>
            Cancel
          </Button>
          {showsForm ? (
            <Button key="save" type="submit" variant="primary" busy={saving}>
              Save
            </Button>
          ) : (
            <Button onClick={() => setDraft(rights)}>Set for this server alone</Button>
          )}
        </>
      }
    >
      {share.isBlocked && <Note icon={Ban}>Blocked for agents. Saving a share lifts the block.</Note>}
      {above && !isSet && (
        <Note icon={above.blocked ? Ban : Folder} detail={inherited && rightsText(inherited)}>
          {above.blocked ? 'Blocked' : 'Shared'} through the folder <bdi>{above.label.name}</bdi>.
        </Note>
      )}
      {grant && isSet && (
        <Note icon={Folder} detail={rightsText(grant)}>
          Set here alone. The folder <bdi>{grant.label.name}</bdi> shares this:
        </Note>
      )}
      {resolved && (resolved.provisional || resolved.leadsTo) && (
        <Note
          icon={TriangleAlert}
          action={<Button onClick={() => void handleSubmit(confirm)}>Confirm</Button>}
        >
          {resolved.provisional ? (
            <>
              Came into <bdi>{inherited?.label.name}</bdi> from elsewhere.
              {route && (
                <>
                  {' '}
                  It leads to <Way route={route} />.
                </>
              )}
            </>
          ) : (
            <>
              It leads to <Way route={route ?? []} /> now: its address, login or jump hosts have changed since
              you shared it.
            </>
          )}{' '}
          Agents can't use it until you confirm it.
        </Note>
      )}
      <TeamLimits teamId={share.teamId} rights={rights} />
      {showsForm && (
        <RightsFields
          rights={rights}
          onChange={setDraft}
          ruleField={{
            ...rule,
            onChange: text => setRule({ text, error: '' }),
            onAdd: () => void addTypedRule(),
          }}
          suggested={state.suggestedRules}
          refusalOf={refusalOf}
        />
      )}
      {!state.enabled && (
        <Note icon={Info}>No agent can connect until you let them in Settings › AI agents.</Note>
      )}
    </Dialog>
  )
}

const placeOf = ({ hostname, port, username }: RouteStop) =>
  addressText({ host: hostname, port, username: username ?? '' })

/** "root@10.0.0.1 through ann@gate.example and ann@10.0.0.9" */
function Way({ route }: { route: readonly RouteStop[] }) {
  const places = route.map(placeOf)
  const jumps = places.slice(0, -1)
  return (
    <>
      <bdi>{places.at(-1)}</bdi>
      {jumps.length > 0 && (
        <>
          {' '}
          through <bdi>{listed(jumps)}</bdi>
        </>
      )}
    </>
  )
}

/** What applies in place of these rights, where a team allows less. */
function TeamLimits({ teamId, rights }: { teamId: string | undefined; rights: Rights }) {
  const agents = useTeamStore(() => teamOf(teamId)?.policy?.agents)
  if (!teamId) return null
  if (!agents) return <Note icon={Ban}>The team doesn't allow AI agents.</Note>
  if (!agents.limits) return null
  const lower = <T extends string>(levels: Record<T, string>, ...both: T[]) =>
    (Object.keys(levels) as T[]).find(level => both.includes(level))!
  const applying = rightsText({
    ...rights,
    commands: lower(commandLevels, rights.commands, agents.limits.commands),
    files: lower(fileLevels, rights.files, agents.limits.files),
    filesAsRoot: rights.filesAsRoot && Boolean(agents.limits.filesAsRoot),
  })
  if (applying === rightsText(rights)) return null
  return (
    <Note icon={TriangleAlert} detail={applying}>
      The team allows less than is set here. This is what applies:
    </Note>
  )
}

/** The share or block that comes from a folder above. Of several such folders the nearest decides. */
function grantAbove(state: AgentsSnapshot, { kind, id }: ShareTarget) {
  const { hosts, folders } = useHosts.getState()
  const parentId = (kind === 'host' ? hosts.get(id)?.folderId : folders.get(id)?.parentId) ?? null
  return folderPath(folders, parentId)
    .map(folder => memberOf(state.folders, folder.id))
    .findLast(Boolean)
}

const Note = (props: { icon: LucideIcon; detail?: string; action?: ReactNode; children: ReactNode }) => (
  <div className="flex items-center gap-3 rounded-md border border-border bg-muted p-3">
    <props.icon
      size={16}
      className={`shrink-0 ${props.icon === TriangleAlert ? 'text-warning-mark' : 'text-muted-foreground'}`}
      aria-hidden
    />
    <div className="min-w-0 grow wrap-anywhere">
      <p>{props.children}</p>
      {props.detail && <p className="text-sm text-muted-foreground">{props.detail}</p>}
    </div>
    {props.action}
  </div>
)
