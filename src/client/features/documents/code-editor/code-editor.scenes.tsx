/*
 * Plays the server for the code editor inside the page, so that a test can act as another program
 * that writes to the same file. One in-memory `disk` answers the reads and writes, and `put`
 * changes it and wakes the live feeds, which then report the new time. The editor and viewer
 * modules are loaded only after these answers are in place. The exported components show the file
 * in a bare editor that can be closed and reopened, or in a tab. Tests steer it all through the
 * global `scene`.
 */
import { os } from '@orpc/server'
import { QueryClientProvider } from '@tanstack/react-query'
import { getDefaultStore } from 'jotai'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { provideAppFilesBase } from '../../../../shared/app-files.ts'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'

// A disk with one file, which the test changes like another program would. At time 0, the file doesn't exist.
// Only the next read takes as long as `readsFor` says.
const disk = { text: '', modifiedAt: 1, saveable: true, isLocked: false, writes: 0, refusal: '', readsFor: 0 }
const watchers = new Set<() => void>()
/**
 * The same text gives the same version, so putting the old text back also brings its old version
 * back. For 'a' the sum is 7 * 31 + 97 = 314, which gives 'v1-314'; an empty text gives 'v0-7'.
 */
const versionOf = (text: string) =>
  `v${text.length}-${Array.from(text).reduce((sum, letter) => (sum * 31 + (letter.codePointAt(0) ?? 0)) % 1e9, 7)}`
/**
 * The time changes before the watchers are told, because a woken feed compares it with the time it
 * told last. Setting `disk.text` directly wakes no feed.
 */
function put(text: string) {
  disk.text = text
  disk.modifiedAt++
  for (const tell of watchers) tell()
}
const readDisk = () => ({
  content: disk.text,
  version: versionOf(disk.text),
  saveable: disk.saveable,
  ...(disk.isLocked && { isLocked: true }),
})

serveInPage({
  files: {
    read: os.errors({ NOT_FOUND: {} }).handler(({ errors }) => {
      if (!disk.modifiedAt) throw errors.NOT_FOUND({ message: 'No such file' })
      return readDisk()
    }),
    readNewer: os.handler(async ({ input }) => {
      // Taken and reset before the wait, so that a second read that starts meanwhile isn't delayed
      // too. The text is compared after the wait, so a `put` during it is part of the answer.
      const { readsFor } = disk
      disk.readsFor = 0
      if (readsFor) await new Promise((resolve) => setTimeout(resolve, readsFor))
      return versionOf(disk.text) === (input as unknown as { version: string }).version ? null : readDisk()
    }),
    isBeingWritten: os.handler(() => false),
    // Agents read before they write.
    writingSince: os.handler(() => Date.now()),
    write: os.handler(({ input }) => {
      // A refusal comes before the version check and leaves the disk and `writes` as they were. It
      // lasts until the test empties it.
      if (disk.refusal) throw new Error(disk.refusal)
      const { baseVersion, content } = input as unknown as { baseVersion: string; content: string }
      const version = versionOf(disk.text)
      // A write that is based on an older text changes nothing and gets the present text back,
      // from which the caller can merge.
      if (version !== baseVersion) return { ok: false, content: disk.text, version }
      // Counts accepted saves only, not what the test puts on the disk itself.
      disk.writes++
      put(content)
      return { ok: true, version: versionOf(content) }
    }),
    missing: os.handler(() => ({ missing: [] })),
    live: {
      info: os.handler(async function* ({ signal }) {
        for (let told = 0; !signal?.aborted;) {
          // Several changes between two turns are told as one, with the latest time. A time that
          // goes back to 0 is told as null, but a feed that starts at 0 stays silent until the
          // time changes.
          if (told !== disk.modifiedAt) {
            told = disk.modifiedAt
            yield told ? { modifiedAt: told, version: String(told) } : null
          } else await new Promise<void>((resolve) => watchers.add(resolve))
        }
      }),
    },
  },
})
provideAppFilesBase('https://files.test')
/**
 * Static imports would run before the code above, so these modules are awaited here instead.
 */
const { ActiveTabProvider } = await import('../../../kit/hooks/active-tab.ts')
const { useWatchedFileUrl } = await import('../../../common/files/use-watched-file-url.ts')
const { FileViewer } = await import('../viewers/registry/file-viewer.tsx')
const { CodeFileEditor } = await import('./code-file-editor.tsx')
const { sharedQueryClient } = await import('../../../common/base/rpc/query-client.ts')
const { Toaster } = await import('../../../kit/ui/toast/index.ts')
const { WindowContext } = await import('../../../common/tabs/context.ts')

const { openFindForKeyboard } = await import('../../../kit/find/find-target.ts')

const { stagedAsksAtom } = await import('../../../common/comments/staged-comments.ts')

type Shown = { filename: string; isUp: boolean }
/**
 * Does nothing until `Tab` renders and puts its own function into `scene`. Tests must therefore
 * read `scene.show` when they call it, not keep an earlier copy.
 */
const show = (_next: Partial<Shown>) => {}
const scene = { asked: () => getDefaultStore().get(stagedAsksAtom), disk, find: openFindForKeyboard, put, show }
export type CodeEditorScene = typeof scene
Object.assign(globalThis, { scene })
const windowContext = { moveAsksToDraft() {} } as never

function File({ filename, variant = 'code' }: { filename: string; variant?: 'code' | 'text' }) {
  const [isOpen, setOpen] = useState(false)
  return (
    <QueryClientProvider client={sharedQueryClient}>
      <WindowContext value={windowContext}>
        <button onClick={() => setOpen(!isOpen)} type="button">
          {isOpen ? 'Close' : 'Open'}
        </button>
        <div className="relative h-130 w-200 border border-border bg-background">
          {isOpen && <CodeFileEditor beginning={null} filename={filename} hostPath={`/home/ann/${filename}`} variant={variant} wrapLines />}
        </div>
      </WindowContext>
      <Toaster />
    </QueryClientProvider>
  )
}

export const Code = () => <File filename="tour.ts" />
export const Prose = () => <File filename="tour.txt" variant="text" />

/** Any file in its own tab, which the test can leave and return to. */
export function Tab() {
  const [{ filename, isUp }, setShown] = useState<Shown>({ filename: '', isUp: true })
  // Only the given fields change, so `show({ isUp: false })` leaves the same file in a tab that is
  // no longer active. The page is already updated when the call returns.
  Object.assign(scene, { show: (next: Partial<Shown>) => flushSync(() => setShown((before) => ({ ...before, ...next }))) })
  return (
    <QueryClientProvider client={sharedQueryClient}>
      <ActiveTabProvider value={{ id: 'files', isActive: isUp }}>
        <div className="flex h-130 w-200 bg-background">{filename && <Viewed filename={filename} key={filename} />}</div>
      </ActiveTabProvider>
    </QueryClientProvider>
  )
}

function Viewed({ filename }: { filename: string }) {
  const hostPath = `/home/ann/${filename}`
  const url = useWatchedFileUrl(hostPath)
  return url && <FileViewer className="flex-1" editable file={{ filename, hostPath, url }} />
}
