import { Server } from 'lucide-react'
import { useContext } from 'react'

import { isMainWindow, requestMainWindowHosts } from '@/bridge'
import { Button } from '@/ui/button'
import { reportFailure } from '@/ui/notices'

import { filesConnector } from '@/features/files/connect'
import { HostFinder } from '@/features/hosts/host-finder'
import { terminalConnector } from '@/features/terminal/connect'
import { TabPages } from '@/features/session/pages'
import { useSessionStore } from '@/features/session/store'
import type { Tab } from '@/features/session/types'

/** Finds a host and turns this very tab or pane into its terminal, or into its files. */
export function NewTabPage({ tab }: { tab: Tab }) {
  const isPane = useSessionStore(store => Boolean(store.getPaneRoot(tab.id)?.panes))
  return (
    <HostFinder
      heading={!isPane && <Pages tab={tab} />}
      // After a split, the pane's host stands first, so that Enter alone opens a second terminal on it.
      firstId={tab.hostId}
      onOpen={host => terminalConnector.takeOver(tab.id, host)}
      onOpenFiles={host => filesConnector.takeOver(tab.id, host)}
    />
  )
}

/** A page needs the whole area, so only a tab of its own can become one. */
function Pages({ tab }: { tab: Tab }) {
  const open = (title: string, page: string) =>
    useSessionStore
      .getState()
      .updateTab(tab.id, { title, tabType: 'page', metadata: { page } })
      .catch(reportFailure('Could not open the page'))
  return (
    <div className="flex items-center gap-1">
      <h2 className="grow text-lg font-semibold">New tab</h2>
      {!isMainWindow() && (
        <Button variant="ghost" icon={Server} onClick={() => void requestMainWindowHosts()}>
          Hosts
        </Button>
      )}
      {useContext(TabPages).map(
        ({ startPage, label, icon }) =>
          startPage && (
            <Button
              key={startPage}
              variant="ghost"
              icon={icon}
              aria-label={`${label} in this tab`}
              onClick={() => open(label, startPage)}
            >
              {label}
            </Button>
          ),
      )}
    </div>
  )
}
