import { HostDialog } from '../hosts/host-dialog'
import type { Host } from '../hosts/types'
import { forwardsOf, startForwards } from '../tunnels/store'

/** Adds port forwards to the host of a terminal, and starts them. */
export const ForwardDialog = ({ host, onClose }: { host: Host; onClose: () => void }) => (
  <HostDialog
    host={host}
    onForwarded={(host, ids) => {
      const added = forwardsOf(host).filter(({ id }) => ids.includes(id))
      if (added.length > 0) void startForwards(host, added)
    }}
    onClose={onClose}
  />
)
