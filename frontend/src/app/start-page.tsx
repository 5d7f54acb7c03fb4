import { useEffect, useState } from 'react'

import { callCommand } from '@/bridge'
import { reportFailure } from '@/ui/notices'

export function StartPage() {
  const [system, setSystem] = useState('')

  useEffect(() => {
    callCommand('system_os_label').then(setSystem, reportFailure('Could not read the name of the system'))
  }, [])

  return (
    <div className="flex h-screen flex-col">
      <header className="h-12 shrink-0" data-drag-region="true" />
      <main className="grid grow place-content-center text-center">
        <h1 className="text-lg font-semibold">velith</h1>
        <p>Version {VELITH_VERSION}</p>
        <p className="min-h-5">{system}</p>
      </main>
    </div>
  )
}
