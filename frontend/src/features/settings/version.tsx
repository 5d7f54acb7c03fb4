import { useEffect, useState } from 'react'

import { callCommand, environment } from '@/bridge'
import { BrandMark } from '@/ui/brand-mark'

export function Version({ version }: { version: string }) {
  const [system, setSystem] = useState('')
  useEffect(() => void callCommand('system_os_label').then(setSystem, () => {}), [])
  return (
    <div className="flex items-center gap-4">
      <BrandMark className="size-12" />
      <div className="select-text">
        <p className="font-medium">
          velith {version}
          {environment?.buildChannel && ` (${environment.buildChannel})`}
        </p>
        <p className="min-h-5 text-muted-foreground">{system}</p>
      </div>
    </div>
  )
}
