import { ChevronRight, Plus, TriangleAlert, Users } from 'lucide-react'
import { useRef, useState, type ReactNode } from 'react'
import { Link, useNavigate } from 'react-router'

import { useTeamStore, type Team } from '@/features/account/team-store'
import { currentShares } from '@/features/shares/refresh'
import { useShares } from '@/features/shares/store'
import { currentRun } from '@/features/sync/engine'
import { acceptInvitation, createTeam, declineInvitation } from '@/features/teams/actions'
import { useTeamDetails } from '@/features/teams/store'
import { Button } from '@/ui/button'
import { classes } from '@/ui/classes'
import { EmptyState } from '@/ui/empty-state'
import { ErrorLine } from '@/ui/error-line'
import { focusHome } from '@/ui/focus'
import { NameDialog } from '@/ui/name-dialog'
import { useDialogState } from '@/ui/use-dialog-state'
import { counted } from '@/ui/words'

import { roleNames, TrustAsNew } from './dialogs'
import { listItemLook, TeamsFrame, TitledList } from './frame'

const sharedNouns = { host: 'a host', 'ssh-key': 'an SSH key', identity: 'an identity' }

export default function TeamsPage() {
  const navigate = useNavigate()
  const teams = useTeamStore(({ teams }) => teams)
  const toTeams = useTeamDetails(({ invitations }) => invitations)
  const toShares = useShares(({ invitations }) => invitations)
  const coming = useShares(({ coming }) => coming)
  const more = useTeamDetails(state => state.moreInvitations) + useShares(state => state.moreInvitations)
  const [isCreating, setCreating] = useState(false)
  return (
    <TeamsFrame
      title="Teams"
      actions={
        <Button {...focusHome} variant="primary" icon={Plus} onClick={() => setCreating(true)}>
          New team
        </Button>
      }
    >
      {toTeams.length + toShares.length + coming.length > 0 && (
        <TitledList title="Invitations">
          {toTeams.map(({ teamId, inviter, name, failure }) => (
            <Invitation
              key={teamId}
              teamId={teamId}
              failure={failure}
              onAccept={() => acceptInvitation(currentRun(), teamId)}
              onDecline={() => declineInvitation(currentRun(), teamId)}
            >
              <bdi>{inviter}</bdi> invites you to <bdi className="font-medium">{name ?? 'a team'}</bdi>
            </Invitation>
          ))}
          {toShares.map(({ id, owner, entityType }) => (
            <Invitation
              key={id}
              onAccept={() => currentShares().accept(id)}
              onDecline={() => currentShares().remove(id)}
            >
              <bdi>{owner}</bdi> wants to share {sharedNouns[entityType]} with you
            </Invitation>
          ))}
          {coming.map(({ id, owner, entityType }) => (
            <Invitation key={id} onDecline={() => currentShares().remove(id)}>
              <bdi>{owner}</bdi> shares {sharedNouns[entityType]} with you. It comes as soon as velith runs on
              their device.
            </Invitation>
          ))}
          {more > 0 && (
            <li className={listItemLook}>
              {counted(more, 'more invitation')} will show once you answer these.
            </li>
          )}
        </TitledList>
      )}
      {teams.length === 0 ? (
        <EmptyState
          icon={Users}
          title="No teams yet"
          text="A team shares hosts, keys and identities."
          action={
            <Button variant="primary" onClick={() => setCreating(true)}>
              New team
            </Button>
          }
        />
      ) : (
        <TitledList title="Your teams">
          {teams.map(team => (
            <TeamRow key={team.id} team={team} />
          ))}
        </TitledList>
      )}
      {isCreating && (
        <NameDialog
          title="New team"
          action="Create team"
          onSave={async name => navigate(`/teams/${await createTeam(currentRun(), name)}`)}
          onClose={() => setCreating(false)}
        />
      )}
    </TeamsFrame>
  )
}

type Answer = () => Promise<unknown>

function Invitation(props: {
  teamId?: string
  failure?: string
  /** Missing once the invitation has been accepted. */
  onAccept?: Answer
  onDecline: Answer
  children: ReactNode
}) {
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true })
  const given = useRef<'onAccept' | 'onDecline'>(null)
  const answer = (how: 'onAccept' | 'onDecline') => () => handleSubmit(() => props[(given.current = how)]!())
  const failure = error || props.failure
  return (
    <li className={listItemLook}>
      <div className="min-w-0 grow wrap-anywhere">
        <p>{props.children}</p>
        {failure && <ErrorLine>{failure}</ErrorLine>}
      </div>
      {props.teamId && <TrustAsNew teamId={props.teamId} refusal={error} onTrusted={answer('onAccept')} />}
      <Button busy={saving && given.current === 'onDecline'} onClick={answer('onDecline')}>
        Decline
      </Button>
      {props.onAccept && (
        <Button variant="primary" busy={saving && given.current === 'onAccept'} onClick={answer('onAccept')}>
          Accept
        </Button>
      )}
    </li>
  )
}

function TeamRow({ team: { id, name, role, refusal } }: { team: Team }) {
  return (
    <li className="flex items-center *:not-first:mr-3">
      <Link
        to={`/teams/${id}`}
        aria-label={name}
        draggable={false}
        className={classes(listItemLook, 'min-w-0 grow rounded-md -outline-offset-2 hover:bg-accent/50')}
      >
        {refusal ? (
          <TriangleAlert size={16} className="shrink-0 text-warning-mark" aria-hidden />
        ) : (
          <Users size={16} className="shrink-0" aria-hidden />
        )}
        <div className="min-w-0 grow wrap-anywhere">
          <bdi className="font-medium">{name}</bdi>
          {refusal && <p className="text-sm">This team could not be verified. {refusal}</p>}
        </div>
        <span className="text-sm text-muted-foreground">{roleNames[role]}</span>
        <ChevronRight size={14} className="shrink-0 text-muted-foreground" aria-hidden />
      </Link>
      {refusal && <TrustAsNew teamId={id} refusal={refusal} />}
    </li>
  )
}
