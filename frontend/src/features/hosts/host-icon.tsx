import { Server } from 'lucide-react'
import {
  siAlmalinux,
  siAlpinelinux,
  siApple,
  siArchlinux,
  siCentos,
  siDebian,
  siFedora,
  siFreebsd,
  siGentoo,
  siLinux,
  siLinuxmint,
  siManjaro,
  siNetbsd,
  siNixos,
  siOpenbsd,
  siOpensuse,
  siOpenwrt,
  siRaspberrypi,
  siRedhat,
  siRockylinux,
  siSuse,
  siUbuntu,
  type SimpleIcon,
} from 'simple-icons'

import type { DetectedOs } from './types'

/** No plain object: a server may call its system "constructor", which every object has. */
const marks = new Map<string, SimpleIcon>([
  ['almalinux', siAlmalinux],
  ['alpine', siAlpinelinux],
  ['arch', siArchlinux],
  ['centos', siCentos],
  ['darwin', siApple],
  ['debian', siDebian],
  ['fedora', siFedora],
  ['freebsd', siFreebsd],
  ['gentoo', siGentoo],
  ['linux', siLinux],
  ['linuxmint', siLinuxmint],
  ['macos', siApple],
  ['manjaro', siManjaro],
  ['netbsd', siNetbsd],
  ['nixos', siNixos],
  ['openbsd', siOpenbsd],
  ['opensuse', siOpensuse],
  ['opensuse-leap', siOpensuse],
  ['opensuse-tumbleweed', siOpensuse],
  ['openwrt', siOpenwrt],
  ['raspbian', siRaspberrypi],
  ['rhel', siRedhat],
  ['rocky', siRockylinux],
  ['sles', siSuse],
  ['ubuntu', siUbuntu],
])

/** The mark of the host's operating system, in the colour of the text. */
export function HostIcon({ os, size = 16 }: { os: DetectedOs | undefined; size?: number }) {
  const mark = os && marks.get(os.id)
  if (!mark) return <Server size={size} className="shrink-0" aria-hidden />
  return (
    <svg width={size} height={size} viewBox="0 0 24 24" fill="currentColor" className="shrink-0" aria-hidden>
      <path d={mark.path} />
    </svg>
  )
}
