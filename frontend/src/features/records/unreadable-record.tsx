import { UnreadableRow } from '@/ui/list-page'

import { canDiscard, mayLackKey, useTeamStore } from '../account/team-store'

/** The row of a record that doesn't open. */
export function UnreadableRecord({
  teamId,
  reason,
  onDelete,
}: {
  teamId: string | null | undefined
  reason: string
  onDelete: () => void
}) {
  const isKeyMissing = useTeamStore(() => mayLackKey(teamId))
  const isDeletable = useTeamStore(() => canDiscard(teamId))
  return (
    <UnreadableRow
      reason={isKeyMissing ? 'Its team could not be verified. See Teams.' : reason}
      onDelete={isDeletable ? onDelete : undefined}
    />
  )
}
