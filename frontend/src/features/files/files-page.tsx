import { useLocation } from 'react-router'

import { HostFinder } from '../hosts/host-finder'
import { useSessionStore } from '../session/store'
import { writableFolder } from './browser'
import { localBrowser } from './browsers'
import { openFiles } from './connect'
import { TwoSides } from './two-sides'

/** This computer's files and, where a server's would be, a search for the host to open. */
export function FilesPage() {
  const local = localBrowser()
  const { key: visit } = useLocation()
  const isInFront = useSessionStore(store => (store.getActiveTab()?.type ?? 'page') === 'page')
  return (
    <TwoSides local={local} server={undefined} serverName="Server" isFocused={isInFront}>
      {() => (
        <HostFinder
          key={visit} // each visit begins without a search
          heading={<h1 className="text-lg font-semibold">Open a host's files</h1>}
          onOpen={host => openFiles(host, writableFolder(local.getState()))}
        />
      )}
    </TwoSides>
  )
}
