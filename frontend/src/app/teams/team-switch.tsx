import { ChevronsUpDown, UserRound, Users } from 'lucide-react'
import { useLocation, useNavigate } from 'react-router'

import { currentUserId } from '@/features/account/store'
import { chooseTeam, personalName, useTeamStore } from '@/features/account/team-store'
import { classes } from '@/ui/classes'
import { Menu } from '@/ui/menu'
import { placeLook } from '@/ui/surface'

/** Chooses the vault that the lists show. */
export function TeamSwitch({ isRail }: { isRail: boolean }) {
  const { teams, currentTeamId } = useTeamStore()
  const navigate = useNavigate()
  const { pathname } = useLocation()
  if (teams.length === 0) return null
  const current = teams.find(({ id }) => id === currentTeamId)
  const Icon = current ? Users : UserRound
  const choose = (id: string | null) => {
    chooseTeam(currentUserId(), id)
    if (pathname.startsWith('/teams')) void navigate('/hosts')
  }
  const entryOf = ({ id, name }: { id: string | null; name: string }) => ({
    label: name,
    checked: id === currentTeamId,
    onSelect: () => choose(id),
  })
  return (
    <Menu
      align="start"
      trigger={
        <button
          type="button"
          aria-label="Switch team"
          aria-description={current?.name ?? personalName}
          className={classes(placeLook, 'mb-1 text-left inset-ring inset-ring-input', isRail && 'w-10')}
        >
          <Icon size={16} className="shrink-0" aria-hidden />
          {!isRail && (
            <>
              <bdi className="grow truncate">{current?.name ?? personalName}</bdi>
              <ChevronsUpDown size={14} className="shrink-0 text-muted-foreground" aria-hidden />
            </>
          )}
        </button>
      }
      entries={[entryOf({ id: null, name: personalName }), 'line', ...teams.map(entryOf)]}
    />
  )
}
