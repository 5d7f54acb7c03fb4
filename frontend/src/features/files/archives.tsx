// Packing and unpacking, on this computer or a server. The pane can be used meanwhile.
import { reasonOf } from '@/bridge'
import { whatArchiveLacks } from '@/bridge/failure-texts'
import { toast } from '@/ui/notices'

import { openUserId } from '../account/store'
import { joinPath, nameOf, parentOf } from '../sftp/paths'
import { readAgain } from '../sftp/store'
import { folderNameOf, type Format } from './archive-names'
import type { Browser } from './browser'

/** All the archives lie in one folder. On a server they are unpacked one after the other. */
export async function extract(browser: Browser, archives: readonly string[]) {
  const { side, choice } = browser.getState()
  const folder = parentOf(archives[0]!)
  const made: string[] = []
  const unpack = async (archive: string) => {
    const name = nameOf(archive)
    const work = () => side.extractArchive(archive, joinPath(folder, folderNameOf(name)))
    if (await attempt(browser, `Extracting ${name}`, `Could not extract ${name}`, work))
      made.push(folderNameOf(name))
  }
  if (side.sessionId) for (const archive of archives) await unpack(archive)
  else await Promise.all(archives.map(unpack))
  await showNew(browser, folder, made, choice)
}

/** `name` is that of the new archive, with the format's ending. */
export async function pack(browser: Browser, folder: string, names: string[], name: string, format: Format) {
  const { choice } = browser.getState()
  const work = () => browser.getState().side.createArchive(folder, names, name, format)
  await attempt(browser, `Packing ${name}`, `Could not pack ${name}`, work)
  await showNew(browser, folder, [name], choice)
}

async function showNew(browser: Browser, folder: string, names: readonly string[], since: number) {
  const { side, path } = browser.getState()
  if (path === folder) await browser.readAgain()
  else readAgain(side.sessionId ? { sessionId: side.sessionId, folder } : { local: true, folder })
  browser.reveal(folder, names, since)
}

async function attempt(browser: Browser, label: string, title: string, work: () => Promise<unknown>) {
  const user = openUserId()
  try {
    await browser.showingWork(label, work)
    return true
  } catch (failure) {
    // Locking the vault ends the work half-way, and whoever sees the window then is to see no names of files.
    if (openUserId() === user) tellFailure(title, reasonOf(failure))
    return false
  }
}

/** An archive tool can print much: the notice shows the line with the reason, and the rest on demand. */
function tellFailure(title: string, text: string) {
  const notice = { id: crypto.randomUUID(), duration: Infinity }
  const lacking = whatArchiveLacks(text)
  if (lacking !== undefined) {
    const [sentence, ...files] = lacking.split('\n')
    const description = (
      <>
        {sentence}
        {files.length > 0 && <Output text={files.join('\n')} />}
      </>
    )
    toast.warning("The archive isn't complete", { ...notice, description })
    return
  }
  const lines = text.trim().split('\n')
  const description = (
    <>
      {lines.findLast(line => !closingLine.test(line)) ?? lines.at(-1)}
      {lines.length > 1 && (
        <button
          type="button"
          className="mt-1 block rounded-xs underline"
          onClick={() => toast.error(title, { ...notice, description: <Output text={text} /> })}
        >
          All output
        </button>
      )}
    </>
  )
  toast.error(title, { ...notice, description })
}

/** With these tar ends after the reason was told. On a full disk gzip tells it, and tar then misses gzip. */
const closingLine =
  /: (Exiting with|Error is not recoverable|Child returned|Error exit delayed|Wrote only|.*Broken pipe)/i

const Output = ({ text }: { text: string }) => (
  <pre className="mt-1 max-h-48 overflow-y-auto font-mono text-xs whitespace-pre-wrap">
    {text.slice(-20_000)}
  </pre>
)
