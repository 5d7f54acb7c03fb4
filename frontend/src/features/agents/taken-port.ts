import type { AgentsSnapshot } from '@/bridge/commands.gen'
import { toast } from '@/ui/notices'
import { readMark, writeMark } from '@/ui/stored-marks'

import { openSettingsAt } from '../settings/dialog-store'

/**
 * Agents send their keys to whoever listens on velith's port, and another user of the computer can have taken it
 * while velith didn't listen. The warning comes once for each port, as it may be a colleague's velith.
 */
export function tellTakenPort({ enabled, port, keys, listenError }: AgentsSnapshot) {
  const mark = `agentsPortTaken.${port}`
  if (!enabled || !listenError || keys.length === 0 || readMark(mark)) return
  writeMark(mark, Date.now())
  toast.warning("Another program has the agents' port, and may have got their keys.", {
    description: "Revoke them if you don't know it.",
    duration: Infinity,
    action: { label: 'Show keys', onClick: () => void openSettingsAt('ai-agents') },
  })
}
