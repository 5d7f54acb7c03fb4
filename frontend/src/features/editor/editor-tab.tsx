import { useEffect } from 'react'

import { callCommand } from '@/bridge'
import { Button } from '@/ui/button'
import { Dialog } from '@/ui/dialog'
import { reportFailure } from '@/ui/notices'

import { filesConnector } from '../files/connect'
import { nameOf } from '../files/paths'
import { getSession, useFileSessions } from '../files/store'
import { useHosts } from '../hosts/store'
import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'
import { download } from '../transfers/store'
import { Editor } from './editor'
import { dropQuestion, load, openTab, save, useFileEditorStore, type EditorFile } from './store'

/** A tab that edits a file of a server. */
export function EditorTab({ tab }: { tab: Tab }) {
  const file = useFileEditorStore(({ files }) => files[tab.id])
  const hostName = useHosts(({ hosts }) => hosts.get(tab.hostId ?? '')?.name) ?? tab.metadata.hostname
  const session = useFileSessions(({ sessions }) => sessions[file?.sessionId ?? ''])
  useEffect(() => openTab(tab), [tab.id])
  if (!file) return null
  return (
    <div className="flex min-w-0 grow [--editor-surface:var(--background)]">
      <Editor
        id={tab.id}
        file={file}
        title={
          <>
            <bdi className="max-w-48 shrink-0 truncate font-medium">{hostName}</bdi>
            <bdi title={file.path} className="truncate text-muted-foreground select-text">
              {file.path}
            </bdi>
          </>
        }
        onDownload={() => void downloadInstead(file).catch(reportFailure('Could not download the file'))}
        wayBack={session?.isLost ? <Reconnect filesTabId={session.tabId} /> : undefined}
      />
      {file.question && <ChangedOnServer id={tab.id} file={file} />}
    </div>
  )
}

/** Through the tab of the files, which shows questions and failures of the attempt; the editor follows it. */
function Reconnect({ filesTabId }: { filesTabId: string }) {
  const filesTab = useSessionStore(store => store.getTab(filesTabId))
  if (!filesTab) return null
  const reconnect = async () => {
    const { getTab, getPaneRoot, setActiveTab } = useSessionStore.getState()
    await filesConnector.reconnect(filesTab)
    if (getTab(filesTabId)?.status !== 'connected') await setActiveTab(getPaneRoot(filesTabId)?.id ?? null)
  }
  return (
    <Button
      variant="primary"
      busy={filesTab.status === 'connecting'}
      onClick={() => void reconnect().catch(reportFailure('Could not reconnect'))}
    >
      Reconnect
    </Button>
  )
}

/** Into the folder that the session's local side shows. */
async function downloadInstead({ sessionId, path }: EditorFile) {
  if (!sessionId) return
  const filesTab = useSessionStore.getState().getTab(getSession(sessionId)?.tabId ?? '')
  const folder = filesTab?.metadata.localCurrentDirectory ?? (await callCommand('local_get_home_dir'))
  await download(sessionId, [{ name: nameOf(path), path, isDir: false }], folder)
}

function ChangedOnServer({ id, file }: { id: string; file: EditorFile }) {
  const isGone = file.question === 'gone'
  return (
    <Dialog
      open
      role="alertdialog"
      onOpenChange={() => dropQuestion(id)}
      title="Changed on the server since you opened it"
      description={
        <>
          <bdi className="wrap-anywhere">{nameOf(file.path)}</bdi>
          {isGone
            ? ' was deleted or moved. Overwriting puts your text in its place.'
            : ' is no longer the file that you began with. Overwriting drops what was changed there, loading it again drops your changes.'}
        </>
      }
      buttons={
        <>
          <Button autoFocus onClick={() => dropQuestion(id)}>
            Cancel
          </Button>
          {!isGone && <Button onClick={() => void load(id)}>Load again</Button>}
          <Button variant="destructive" onClick={() => void save(id, { overwrite: true })}>
            Overwrite
          </Button>
        </>
      }
    />
  )
}
