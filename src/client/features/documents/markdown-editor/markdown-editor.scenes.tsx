import { os } from '@orpc/server'
import { QueryClientProvider } from '@tanstack/react-query'
import { getDefaultStore } from 'jotai'
import { useState } from 'react'
import { applyTextEdits, type TextEdit } from '../../../../shared/text-edits.ts'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'

// A disk with one file, which the test changes like another program would.
const disk = { text: '', modifiedAt: 1, saveable: true, writes: 0, refusal: '', isMissing: false }
const watchers = new Set<() => void>()
const versionOf = (text: string) =>
  `v${text.length}-${Array.from(text).reduce((sum, letter) => (sum * 31 + (letter.codePointAt(0) ?? 0)) % 1e9, 7)}`
function put(text: string) {
  disk.text = text
  disk.modifiedAt++
  for (const tell of watchers) tell()
}
const readDisk = () => ({ content: disk.text, version: versionOf(disk.text), saveable: disk.saveable })

/** What the main process keeps for editors whose file refuses their edits. */
const kept = new Map<string, { id: string; hostPath: string }>()

serveInPage({
  unsavedEdits: {
    keep: os.handler(({ input }) => {
      const edits = input as unknown as { id: string; hostPath: string }
      kept.set(edits.id, { ...kept.get(edits.id), ...edits })
    }),
    forget: os.handler(({ input }) => void kept.delete((input as unknown as { id: string }).id)),
    get: os.handler(({ input }) => kept.get((input as unknown as { id: string }).id) ?? null),
    idsOf: os.handler(({ input }) =>
      Array.from(kept.values()).flatMap(({ hostPath, id }) => (hostPath === (input as unknown as { hostPath: string }).hostPath ? id : [])),
    ),
  },
  files: {
    read: os.handler(readDisk),
    readNewer: os.handler(({ input }) => (versionOf(disk.text) === (input as unknown as { version: string }).version ? null : readDisk())),
    isBeingWritten: os.handler(() => false),
    write: os.handler(({ input }) => {
      if (disk.refusal) throw new Error(disk.refusal)
      const { baseVersion, content } = input as unknown as { baseVersion?: string; content: string | TextEdit[] }
      const version = versionOf(disk.text)
      if (baseVersion !== undefined && version !== baseVersion) return { ok: false, content: disk.text, version }
      disk.writes++
      put(typeof content === 'string' ? content : applyTextEdits(disk.text, content))
      return { ok: true, version: versionOf(disk.text) }
    }),
    missing: os.handler(() => ({ missing: disk.isMissing ? ['/home/ann/tour.md'] : [] })),
    live: {
      info: os.handler(async function* ({ signal }) {
        for (let told = 0; !signal?.aborted;) {
          if (told !== disk.modifiedAt) yield { modifiedAt: (told = disk.modifiedAt) }
          else await new Promise<void>((resolve) => watchers.add(resolve))
        }
      }),
    },
  },
})
const { MarkdownEditor } = await import('./markdown-editor.tsx')
const { sharedQueryClient } = await import('../../../common/base/rpc/query-client.ts')
const { Toaster } = await import('../../../kit/ui/toast/index.ts')
const { WindowContext } = await import('../../../common/tabs/context.ts')
const { openFindForKeyboard } = await import('../../../kit/find/find-target.ts')
const { stagedAsksAtom } = await import('../../../common/comments/staged-comments.ts')

const scene = { asked: () => getDefaultStore().get(stagedAsksAtom), disk, find: openFindForKeyboard, put }
export type MarkdownEditorScene = typeof scene
Object.assign(globalThis, { scene })
const windowContext = { moveAsksToDraft() {} } as never

export function Written() {
  const [isOpen, setOpen] = useState(false)
  return (
    <QueryClientProvider client={sharedQueryClient}>
      <WindowContext value={windowContext}>
        <button onClick={() => setOpen(!isOpen)} type="button">
          {isOpen ? 'Close' : 'Open'}
        </button>
        <div className="relative h-170 w-220 border border-border bg-background" data-find-surface="">
          <div className="absolute inset-0 overflow-auto">
            {isOpen && <MarkdownEditor filename="tour.md" hostPath="/home/ann/tour.md" readOnlyView={<p>Only read</p>} />}
          </div>
        </div>
      </WindowContext>
      <Toaster />
    </QueryClientProvider>
  )
}
