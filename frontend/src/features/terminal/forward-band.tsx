import { ArrowRightLeft } from 'lucide-react'
import { useState } from 'react'

import { Band } from '@/ui/band'
import { CutText } from '@/ui/cut-text'

import { useHosts } from '../hosts/store'
import { useSettingsStore } from '../settings/settings-store'
import { changedForwards, routeText, startForwards } from '../tunnels/store'

/** Offers the forwards that would start with this terminal if nobody else had changed where they lead. */
export function ForwardBand({ hostId }: { hostId: string }) {
  const host = useHosts(({ hosts }) => hosts.get(hostId))
  useSettingsStore() // holds which forwards are to start with terminals
  const changed = host ? changedForwards(host) : { forwards: [] }
  // Somebody else can change a forward once more just before the person presses "Start". So the band keeps to what they
  // read until it is started or goes, and starts only that.
  const [read, setRead] = useState(changed)
  const { forwards, newAddress } = read
  if ((changed.forwards.length === 0) !== (forwards.length === 0)) setRead(changed)
  if (!host || forwards.length === 0) return null
  const start = () => {
    // The forwards can only lead through the host as it is by now.
    if (changed.newAddress !== newAddress) return setRead(changed)
    void startForwards(host, forwards).then(() => setRead({ forwards: [] }))
  }
  // Those that an open terminal has started still run, by way of the old address.
  const reason = newAddress
    ? `no longer starts by itself, since its host was changed elsewhere to ${newAddress}`
    : 'not started, since it was changed elsewhere'
  return (
    <Band look="quiet" icon={ArrowRightLeft} actions={{ Start: start }}>
      <CutText className="block">{`Port forward ${reason}: ${forwards.map(routeText).join(', ')}`}</CutText>
    </Band>
  )
}
