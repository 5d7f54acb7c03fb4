import { closeSettings } from '@/features/settings/dialog-store'
import { Button } from '@/ui/button'

import { goTo } from '../go-to'

export function Organization() {
  const showTeams = () => {
    closeSettings()
    goTo('/teams')
  }
  return (
    <div className="flex items-center justify-between gap-6">
      <p>Add people on a team's page.</p>
      <Button onClick={showTeams}>Teams</Button>
    </div>
  )
}
