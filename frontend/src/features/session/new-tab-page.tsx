import { filesConnector } from '../files/connect'
import { HostFinder } from '../hosts/host-finder'
import { terminalConnector } from '../terminal/connect'
import type { Tab } from './types'

/** Finds a host and turns this very tab or pane into its terminal, or into its files. */
export function NewTabPage({ tab }: { tab: Tab }) {
  return (
    <HostFinder
      // After a split, Enter alone gives a second terminal of the same host.
      firstId={tab.hostId}
      onOpen={host => terminalConnector.takeOver(tab.id, host)}
      onOpenFiles={host => filesConnector.takeOver(tab.id, host)}
    />
  )
}
