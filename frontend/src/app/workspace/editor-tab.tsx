import { lazy, Suspense, useEffect, useState } from 'react'

import { callCommand, emitEventTo } from '@/bridge'
import { meansLost, meansNoRight } from '@/bridge/failure-texts'
import { Button } from '@/ui/button'
import { Parts } from '@/ui/cut-text'
import { reportFailure } from '@/ui/notices'
import { RootMark } from '@/ui/root-mark'

import { LoginDialog } from '@/features/connecting/login-dialog'
import { useLogins } from '@/features/connecting/logins'
import { editorConnector, reconnectFiles } from '@/features/files/connect'
import { savedProgram } from '@/features/programs/associations'
import { askForRoot, noLongerRoot, tellOfRoot } from '@/features/sftp/root-wish'
import { getSession, useFileSessions, type FileSession } from '@/features/sftp/store'
import { fullName } from '@/features/hosts/full-name'
import { useHosts } from '@/features/hosts/store'
import { bringForward } from '@/features/session/moving'
import { useSessionStore } from '@/features/session/store'
import type { Tab } from '@/features/session/types'
import { download } from '@/features/transfers/store'
import { useIsAwaited } from '@/features/windows/hand-over'
import { ChangedElsewhere } from '@/features/editor/changed-elsewhere'
import { Editor } from '@/features/editor/editor'
import { getFile, load, openTab, save, useFileEditorStore, type EditorFile } from '@/features/editor/store'

const OpenWithDialog = lazy(() => import('@/features/programs/open-with-dialog'))

/** A tab that edits a file of a server. */
export function EditorTab({ tab }: { tab: Tab }) {
  const file = useFileEditorStore(({ files }) => files[tab.id])
  const session = useFileSessions(({ sessions }) => sessions[file?.sessionId ?? ''])
  const [openWith, setOpenWith] = useState<{ saved: string | undefined }>()
  const filesTab = useSessionStore(store =>
    store.getTabs().find(({ sftpSessionId }) => sftpSessionId && sftpSessionId === file?.sessionId),
  )
  const isAwaited = useIsAwaited(tab.id)
  useEffect(() => {
    if (!isAwaited) openTab(tab)
  }, [tab.id, isAwaited])
  if (!file) return null
  const needsRoot = !isRoot(tab) && meansNoRight(file.failure?.text ?? '')
  const offerPrograms = () =>
    void savedProgram(file.path).then(
      saved => setOpenWith({ saved }),
      reportFailure('Could not read the saved programs'),
    )
  return (
    <div className="flex min-w-0 grow [--editor-surface:var(--background)]">
      <Editor
        id={tab.id}
        file={file}
        title={<Title tab={tab} path={file.path} />}
        onOpenWith={session && offerPrograms}
        onDownload={
          filesTab &&
          (() =>
            void downloadInstead(filesTab, file, tab.title).catch(
              reportFailure('Could not download the file'),
            ))
        }
        wayBack={
          wayToServer(tab, file, session) ?? (needsRoot ? <BecomeRoot id={tab.id} file={file} /> : undefined)
        }
        advice={needsRoot && file.wasRoot ? noLongerRoot : ''}
      />
      {file.question && <ChangedElsewhere id={tab.id} file={file} />}
      <Suspense>
        {openWith && session && (
          <OpenWithDialog
            sessionId={session.info.sessionId}
            path={file.path}
            saved={openWith.saved}
            onClose={() => setOpenWith(undefined)}
          />
        )}
      </Suspense>
    </div>
  )
}

const isRoot = ({ metadata }: Tab) => metadata.privilegeMode === 'elevated'

function Title({ tab, path }: { tab: Tab; path: string }) {
  const host = useHosts(({ hosts }) => hosts.get(tab.hostId ?? ''))
  return (
    <>
      <span className="flex max-w-48 shrink-0 font-medium">
        <Parts>{host ? fullName(host) : (tab.metadata.hostname ?? '')}</Parts>
      </span>
      {isRoot(tab) && <RootMark title="This file is saved as root" />}
      <bdi title={path} className="truncate text-muted-foreground select-text">
        {path}
      </bdi>
    </>
  )
}

function wayToServer(tab: Tab, { failure }: EditorFile, session: FileSession | undefined) {
  if (session?.isLost) return <Reconnect filesTabId={session.tabId} />
  return !session && meansLost(failure?.text ?? '') ? <ReconnectAlone tab={tab} /> : undefined
}

/** Makes the file's session root, and then does what was refused. */
function BecomeRoot({ id, file: { sessionId, failure } }: { id: string; file: EditorFile }) {
  const [isBusy, setBusy] = useState(false)
  const again = failure?.of === 'loading' ? load : save
  const begin = async () => {
    setBusy(true)
    const isRoot = await askForRoot(sessionId!)
    setBusy(false)
    if (!isRoot) return
    await again(id)
    const file = getFile(id)
    if (again === save && file && !file.failure && !file.question) tellOfRoot(sessionId!)
  }
  return (
    <Button variant="primary" busy={isBusy} onClick={() => void begin()}>
      {again === load ? 'Open as root' : 'Save as root'}
    </Button>
  )
}

/** Reconnects the session's file tab, which shows the questions and failures of the attempt. The editor follows it. */
function Reconnect({ filesTabId }: { filesTabId: string }) {
  const filesTab = useSessionStore(store => store.getTab(filesTabId))
  if (!filesTab) return null
  return (
    <Button
      variant="primary"
      busy={filesTab.status === 'connecting'}
      onClick={() => void reconnectFiles(filesTabId).catch(reportFailure('Could not reconnect'))}
    >
      Reconnect
    </Button>
  )
}

/**
 * Reconnects an editor that has a session of its own. Its text stays in sight meanwhile, so questions come in a dialog
 * and failures as notices.
 */
function ReconnectAlone({ tab }: { tab: Tab }) {
  const asked = useLogins(({ asked }) => asked[tab.id])
  const attempt = (connecting: Promise<void>) =>
    void connecting
      .then(() => {
        const { status, metadata } = useSessionStore.getState().getTab(tab.id) ?? {}
        if (status === 'error' && metadata?.errorMessage) throw metadata.errorMessage
      })
      .catch(reportFailure('Could not reconnect'))
  const giveUp = () => attempt(editorConnector.abandon(tab))
  return (
    <>
      <Button
        variant="primary"
        busy={tab.status === 'connecting'}
        onClick={() => attempt(editorConnector.reconnect(tab))}
      >
        Reconnect
      </Button>
      {asked && (
        <LoginDialog
          asked={asked}
          onSignIn={login => attempt(editorConnector.signIn(tab.id, login))}
          onCancel={giveUp}
        />
      )}
    </>
  )
}

/** Transfers belong to the window that has the file tab, so that window is told to download the file. */
async function downloadInstead(filesTab: Tab, { path: remotePath }: EditorFile, name: string) {
  const { getPaneRoot, getWindowOf } = useSessionStore.getState()
  const window = getWindowOf(getPaneRoot(filesTab.id)?.id ?? '')
  if (!window) return
  await bringForward(window.id)
  await emitEventTo(window.label, 'sftp://download-wanted', {
    sessionId: filesTab.sftpSessionId!,
    remotePath,
    name,
  })
}

/** Downloads the file into the folder that the local side of the session's file tab shows. */
export function downloadBesideFileTab({
  sessionId,
  remotePath: path,
  name,
}: {
  sessionId: string
  remotePath: string
  name: string
}) {
  const filesTab = useSessionStore.getState().getTab(getSession(sessionId)?.tabId ?? '')
  Promise.resolve(filesTab?.metadata.localCurrentDirectory ?? callCommand('local_get_home_dir'))
    .then(folder => download(sessionId, [{ name, path, isDir: false }], folder))
    .catch(reportFailure('Could not download the file'))
}
