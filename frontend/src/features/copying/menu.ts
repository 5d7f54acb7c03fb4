import { CopyPlus, Forward } from 'lucide-react'

import type { MenuItem } from '@/ui/menu'

import { useTeamStore } from '../account/team-store'
import { otherVaults, whyNotInto, whyNotOutOf } from './rights'
import { askToCopy } from './store'

/**
 * "Copy to…" and "Move to…" for entries of the vault that is shown; `teamIds` are those of the entries. Without another
 * vault there are none.
 */
export function copyItems(
  ids: readonly string[],
  teamIds: readonly (string | null | undefined)[],
): MenuItem[] {
  const from = useTeamStore.getState().currentTeamId
  const others = otherVaults(from)
  if (ids.length === 0 || others.length === 0) return []
  /** Why none of them can go. If only some are refused, those stay behind, and the dialog says so. */
  const refusal = (reasons: (string | undefined)[]) => (reasons.every(Boolean) ? reasons[0] : undefined)
  return [false, true].map(isMove => {
    const hint =
      refusal(teamIds.map(teamId => whyNotOutOf(teamId, isMove))) ?? refusal(others.map(whyNotInto))
    return {
      label: isMove ? 'Move to…' : 'Copy to…',
      icon: isMove ? Forward : CopyPlus,
      disabled: hint !== undefined,
      hint,
      onSelect: () => askToCopy({ from, ids, isMove }),
    }
  })
}
