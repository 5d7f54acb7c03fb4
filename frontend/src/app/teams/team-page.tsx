import { ShieldAlert, ShieldCheck, UserPlus, Users } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useNavigate } from 'react-router'

import { errorText } from '@/bridge'
import { memberOf } from '@/bridge/readers'
import { currentUserId } from '@/features/account/store'
import { isAtLeast, useTeamStore, type Team } from '@/features/account/team-store'
import { currentRun } from '@/features/sync/engine'
import { removeMember, renameTeam } from '@/features/teams/actions'
import { isRotationDue, type KeyChain } from '@/features/teams/chain'
import { allowDirectory } from '@/features/teams/directory'
import { teamsOf, unreadable } from '@/features/teams/loading'
import { emailOf, loadMembers, membersOffline, type Member } from '@/features/teams/members'
import { useTeamDetails } from '@/features/teams/store'
import { Button } from '@/ui/button'
import { ConfirmDialog } from '@/ui/confirm-dialog'
import { EmptyState, Loading } from '@/ui/empty-state'
import { ErrorLine } from '@/ui/error-line'
import { focusHome } from '@/ui/focus'
import { NameDialog } from '@/ui/name-dialog'
import { useDialogState } from '@/ui/use-dialog-state'
import { byName, counted } from '@/ui/words'

import { InviteDialog, roleNames, SafetyNumberDialog, TrustAsNew } from './dialogs'
import { listItemLook, Notice, TeamsFrame, TitledList } from './frame'

export default function TeamPage({ teamId }: { teamId: string }) {
  const navigate = useNavigate()
  const team = useTeamStore(({ teams }) => teams.find(({ id }) => id === teamId))
  const chain = useTeamDetails(({ chains }) => memberOf(chains, teamId))
  const [asking, ask] = useState<'rename' | 'invite' | 'leave'>()
  const close = () => ask(undefined)
  if (!team)
    return (
      <TeamsFrame title="Teams">
        <EmptyState
          icon={Users}
          title="This team is not there"
          action={
            <Button {...focusHome} onClick={() => void navigate('/teams')}>
              All teams
            </Button>
          }
        />
      </TeamsFrame>
    )
  const isAdmin = isAtLeast(team.role, 'admin')
  const canManage = isAdmin && !team.refusal
  const canMend = isAdmin && team.refusal === unreadable
  return (
    <TeamsFrame
      title={team.name}
      actions={
        <>
          {team.role !== 'owner' && <Button onClick={() => ask('leave')}>Leave team…</Button>}
          {(canManage || canMend) && <Button onClick={() => ask('rename')}>Rename…</Button>}
          {canManage && (
            <Button {...focusHome} variant="primary" icon={UserPlus} onClick={() => ask('invite')}>
              Invite…
            </Button>
          )}
        </>
      }
    >
      {team.refusal && (
        <Notice
          title="This team could not be verified"
          text={`${team.refusal.replace(/\.?$/, '.')} Until it can be, this device keeps what it had of the team and sends nothing.${canMend ? ' If only its name is damaged, renaming the team mends it.' : ''}`}
          action={<TrustAsNew teamId={teamId} refusal={team.refusal} />}
        />
      )}
      {chain && !team.refusal && isRotationDue(chain) && (
        <NewKeyNotice teamId={teamId} canManage={canManage} />
      )}
      {canManage && <DirectoryNotice teamId={teamId} />}
      {chain && <Members team={team} chain={chain} canManage={canManage} />}
      {asking === 'rename' && (
        <NameDialog
          title="Rename team"
          action="Rename"
          name={team.givenName}
          onSave={name => renameTeam(currentRun(), teamId, name)}
          onClose={close}
        />
      )}
      {asking === 'invite' && <InviteDialog teamId={teamId} onClose={close} />}
      {asking === 'leave' && (
        <ConfirmDialog
          title={
            <>
              Leave <bdi>{team.name}</bdi>?
            </>
          }
          description="Its hosts, keys and identities go from your devices. To come back you need a new invitation."
          action="Leave team"
          onConfirm={() => removeMember(currentRun(), teamId, currentUserId()).then(() => navigate('/teams'))}
          onClose={close}
        />
      )}
    </TeamsFrame>
  )
}

function NewKeyNotice({ teamId, canManage }: { teamId: string; canManage: boolean }) {
  const failure = useTeamDetails(({ rotationFailures }) => memberOf(rotationFailures, teamId))
  const { saving, handleSubmit } = useDialogState({ isOpen: true })
  return (
    <Notice
      title="This team needs a new key"
      text={canManage ? (failure ?? 'This device is making it.') : "An owner's or admin's device makes it."}
      action={
        canManage &&
        failure && (
          <Button
            busy={saving}
            onClick={() => handleSubmit(() => teamsOf(currentRun()).retryRotation(teamId))}
          >
            Try again
          </Button>
        )
      }
    />
  )
}

function DirectoryNotice({ teamId }: { teamId: string }) {
  const count = useTeamDetails(
    ({ directoryWork }) => directoryWork.filter(work => work.teamId === teamId).length,
  )
  const [isAsking, ask] = useState(false)
  return (
    <>
      {count > 0 && (
        <Notice
          title={`Your organization's directory asks for ${counted(count, 'change')}`}
          action={<Button onClick={() => ask(true)}>Allow on this device…</Button>}
        />
      )}
      {isAsking && (
        <ConfirmDialog
          title="Let the directory change this team?"
          description="This device then invites and removes whomever the server names, without asking. The server decides who joins, for good."
          action="Allow"
          onConfirm={() => allowDirectory(currentRun(), teamId)}
          onClose={() => ask(false)}
        />
      )}
    </>
  )
}

function useMembers(teamId: string, chain: KeyChain) {
  const [state, setState] = useState<{ members?: Member[]; failure?: string }>({})
  const latest = useRef(0)
  const reload = async () => {
    const own = ++latest.current
    const next = await loadMembers(currentRun(), teamId, chain).then(
      members => ({ members }),
      async failure => ({
        members: await membersOffline(currentRun(), teamId, chain),
        failure: errorText(failure),
      }),
    )
    if (own === latest.current) setState(next)
  }
  useEffect(() => void reload(), [chain])
  return { ...state, reload }
}

function Members({ team, chain, canManage }: { team: Team; chain: KeyChain; canManage: boolean }) {
  const { members, failure, reload } = useMembers(team.id, chain)
  const [asking, ask] = useState<{ kind: 'safety' | 'remove'; member: Member }>()
  const close = () => ask(undefined)
  if (!members) return <Loading text="Loading the members" />
  const asked =
    asking &&
    (members.find(({ userId, safety }) => safety && userId === asking.member.userId) ?? asking.member)
  return (
    <>
      {failure && <ErrorLine>{failure}</ErrorLine>}
      <TitledList title="Members">
        {members
          .toSorted(
            (a, b) =>
              Number(b.role === 'owner') - Number(a.role === 'owner') || byName(emailOf(a), emailOf(b)),
          )
          .map(member => {
            const { userId, role, served, safety } = member
            const isOwn = userId === currentUserId()
            const status = safety?.state === 'ready' ? safety.status : undefined
            return (
              <li key={userId} aria-label={emailOf(member)} className={`${listItemLook} flex-wrap`}>
                <div className="min-w-40 grow basis-0 wrap-anywhere">
                  <p className="font-medium">
                    <bdi>{served?.name || emailOf(member)}</bdi>
                    {isOwn && <span className="font-normal text-muted-foreground"> (you)</span>}
                  </p>
                  <p className="text-sm text-muted-foreground">
                    {[
                      served?.name && served.email,
                      roleNames[role],
                      served?.inviteStatus === 'pending' && 'Invited',
                    ]
                      .filter(Boolean)
                      .join(' · ')}
                  </p>
                </div>
                {status === 'verified' && (
                  <span className="flex items-center gap-1 text-sm">
                    <ShieldCheck size={14} className="text-success-mark" aria-hidden />
                    Verified
                  </span>
                )}
                {(status === 'changed' || safety?.state === 'refused') && (
                  <span className="flex items-center gap-1 text-sm font-medium">
                    <ShieldAlert size={14} className="text-destructive-mark" aria-hidden />
                    {status === 'changed' ? 'Safety number changed' : 'Keys not confirmed'}
                  </span>
                )}
                {!isOwn && safety && (
                  <Button onClick={() => ask({ kind: 'safety', member })}>Safety number…</Button>
                )}
                {!isOwn && canManage && role !== 'owner' && (
                  <Button onClick={() => ask({ kind: 'remove', member })}>Remove…</Button>
                )}
              </li>
            )
          })}
      </TitledList>
      {asking?.kind === 'safety' && <SafetyNumberDialog member={asked!} onChanged={reload} onClose={close} />}
      {asking?.kind === 'remove' && (
        <ConfirmDialog
          title={`Remove ${emailOf(asking.member)}?`}
          description="The team gets a new key. What they have seen stays known to them: change those passwords and keys."
          action="Remove member"
          onConfirm={() => removeMember(currentRun(), team.id, asking.member.userId)}
          onClose={close}
        />
      )}
    </>
  )
}
