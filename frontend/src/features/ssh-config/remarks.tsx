import { ChevronDown, ChevronRight } from 'lucide-react'
import { useState } from 'react'

import type { SshConfigScan } from '@/bridge/commands.gen'
import { Button } from '@/ui/button'
import { counted, listed } from '@/ui/words'

import type { Plan } from './plan'

interface Remark {
  what: string
  where: string
}

const mostShown = 200

function remarksOf(scan: SshConfigScan, plan: Plan, shown: (path: string) => string) {
  const at = ({ file, line }: { file: string; line: number }) => `${shown(file)}, line ${line}`
  const setting = (keywords: string[]) => (keywords.length > 0 ? ` sets ${listed(keywords)}` : '')
  const behind = [...plan.behind].map(([what, hosts]) => ({ what, where: listed(hosts, 4) }))
  const blocks = [
    ...scan.patternBlocks.map(block => ({
      what: `Host ${block.patterns.join(' ')}${setting(block.keywords)}`,
      where: at(block),
    })),
    ...scan.matchBlocks.map(block => ({
      what: `Match ${block.criteria}${setting(block.keywords)}; it is applied to no host`,
      where: at(block),
    })),
  ]
  const warnings = [
    ...scan.warnings.map(warning => ({ what: warning.message, where: at(warning) })),
    ...scan.skippedHosts.map(host => ({
      what: `${host.name} is left out: it is included under "${host.under}"`,
      where: at(host),
    })),
    ...[...scan.hosts, ...scan.jumpHosts].flatMap(host =>
      host.warnings.map(what => ({ what, where: host.alias })),
    ),
  ]
  return [
    { label: counted(behind.length, 'setting stays behind', 'settings stay behind'), remarks: behind },
    { label: counted(blocks.length, 'block for patterns', 'blocks for patterns'), remarks: blocks },
    { label: counted(warnings.length, 'warning'), remarks: warnings },
  ]
}

/** Counts what an import leaves out or warns of. A click on a count lists the single remarks with their places. */
export function Remarks({
  scan,
  plan,
  shownPath,
}: {
  scan: SshConfigScan
  plan: Plan
  shownPath: (path: string) => string
}) {
  const [open, setOpen] = useState<number>()
  const kinds = remarksOf(scan, plan, shownPath)
  const shown = open === undefined ? undefined : kinds[open]
  if (kinds.every(({ remarks }) => remarks.length === 0)) return null
  return (
    <div className="flex shrink-0 flex-col gap-1">
      <div className="-ml-2 flex flex-wrap gap-1">
        {kinds.map(
          ({ label, remarks }, i) =>
            remarks.length > 0 && (
              <Button
                key={i}
                variant="ghost"
                className="px-2! font-normal!"
                icon={i === open ? ChevronDown : ChevronRight}
                aria-expanded={i === open}
                onClick={() => setOpen(i === open ? undefined : i)}
              >
                {label}
              </Button>
            ),
        )}
      </div>
      {shown && shown.remarks.length > 0 && <RemarkList key={open} {...shown} />}
    </div>
  )
}

const bringIntoView = (list: HTMLElement | null) => list?.scrollIntoView({ block: 'nearest' })

function RemarkList({ label, remarks }: { label: string; remarks: Remark[] }) {
  return (
    <ul
      ref={bringIntoView}
      aria-label={label}
      tabIndex={0}
      className="max-h-32 overflow-y-auto rounded-md border border-input bg-muted px-3 py-1.5 text-sm select-text"
    >
      {remarks.slice(0, mostShown).map(({ what, where }, i) => (
        <li key={i} className="grid grid-cols-[minmax(0,2fr)_minmax(0,1fr)] gap-3 py-0.5 wrap-anywhere">
          <bdi className="line-clamp-3">{what}</bdi>
          <bdi className="line-clamp-3 text-muted-foreground">{where}</bdi>
        </li>
      ))}
      {remarks.length > mostShown && (
        <li className="py-0.5 text-muted-foreground">and {remarks.length - mostShown} more</li>
      )}
    </ul>
  )
}
