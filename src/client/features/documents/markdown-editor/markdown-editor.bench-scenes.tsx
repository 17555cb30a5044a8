/*
 * Sets up the pages for the benchmark: the whole editor on a long file that exists only in memory,
 * and the bare library with the same text. The scripted server and `write` share `disk` and
 * `watchers`, so a write from outside reaches the editor through the `info` stream. The editor's
 * modules are imported only after the server is in place. `type` and `write` become globals, so
 * that they can be called by name from outside the page.
 */
import { CrepeBuilder } from '@milkdown/crepe/builder'
import { os } from '@orpc/server'
import { QueryClientProvider } from '@tanstack/react-query'
import { useEffect, useRef } from 'react'
import { applyTextEdits, type TextEdit } from '../../../../shared/text-edits.ts'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'

const disk = { text: '', version: 0 }
/**
 * Wakes the `info` streams that wait for a new version. The editor's own saves raise the version
 * without calling these.
 */
const watchers = new Set<() => void>()
/**
 * Stop 3 costs 36 euros and ends with a quote. Stops 0, 4, 8 and so on end with a code block
 * instead.
 */
const part = (number: number) => `## Stop ${number}

We reach the **town** by [train](trains.md), and stay in one of the small houses by the river, which the choir of the place has found
for us. It costs *about* ${number * 12} euros, and whoever wants to stay for longer tells Ann by the end of the month.

The rehearsal begins at four. The hall is cold, so bring something warm, and the second folder with \`the new pieces\`. After the
concert there is soup for all of us, and a walk through the old town for those who are not tired yet.

- a room for two, with a view of the river
- breakfast from seven to nine

| Who | Pays |
| --- | ---: |
| Ann | ${number} |

${number % 4 ? '> Bring the music, and something warm.' : `\`\`\`js\nconst nights = ${number}\n\`\`\``}

`
for (let number = 0; disk.text.length < 300_000; number++) disk.text += part(number)

serveInPage({
  files: {
    read: os.handler(() => ({ content: disk.text, version: String(disk.version), saveable: true })),
    readNewer: os.handler(({ input }) =>
      (input as unknown as { version: string }).version === String(disk.version)
        ? null
        : { content: disk.text, version: String(disk.version), saveable: true },
    ),
    isBeingWritten: os.handler(() => false),
    write: os.handler(({ input }) => {
      // A save brings either the whole text or edits, which apply to what is on the disk at that
      // moment.
      const { content } = input as unknown as { content: string | TextEdit[] }
      disk.text = typeof content === 'string' ? content : applyTextEdits(disk.text, content)
      return { ok: true, version: String(++disk.version) }
    }),
    missing: os.handler(() => ({ missing: [] })),
    live: {
      info: os.handler(async function* ({ signal }) {
        // Starting at -1 reports version 0 at once. After that, a version is told once, and the
        // loop sleeps until a watcher is called.
        for (let told = -1; !signal?.aborted;) {
          if (told !== disk.version) yield { modifiedAt: (told = disk.version) }
          else await new Promise<void>((resolve) => watchers.add(resolve))
        }
      }),
    },
  },
})
const { MarkdownEditor } = await import('./markdown-editor.tsx')
const { sharedQueryClient } = await import('../../../common/base/rpc/query-client.ts')

const KEYS = 40
const BETWEEN_KEYS_MS = 30
const frame = () => new Promise(requestAnimationFrame)

/** Returns the total time in milliseconds from each key press to the frame that shows it, near the end of the text. */
async function type(): Promise<number> {
  const editor = document.querySelector<HTMLElement>('.ProseMirror')
  // Only paragraphs at the top level count, not those within lists, quotes or tables.
  const last = Array.from(editor?.querySelectorAll(':scope > p') ?? []).at(-1)
  if (!editor || !last) throw new Error('The text is not there')
  last.scrollIntoView({ block: 'center' })
  editor.focus()
  getSelection()?.collapse(last, last.childNodes.length)
  await frame()
  await frame()
  const took: number[] = []
  for (let key = 0; key < KEYS; key++) {
    const began = performance.now()
    document.execCommand('insertText', false, 'x')
    await frame()
    // A frame's callback runs before the page is painted. The timer comes after it, so that work
    // is counted too.
    await new Promise((resolve) => setTimeout(resolve))
    took.push(performance.now() - began)
    // This pause is outside the measured time.
    await new Promise((resolve) => setTimeout(resolve, BETWEEN_KEYS_MS))
  }
  const sorted = took.toSorted((one, other) => one - other)
  Object.assign(globalThis, { lastKeys: { median: sorted[KEYS / 2], most: sorted.at(-1) } })
  return took.reduce((sum, each) => sum + each, 0)
}

/** Returns the time in milliseconds from another program's write until the page shows it. */
async function write(): Promise<number> {
  // The version makes the words new each time. Only the first price changes: “0” becomes “written
  // 1”, and a later call replaces both words.
  const words = `written ${++disk.version}`
  disk.text = disk.text.replace(/(?<=It costs \*about\* )(?:written )?\d+/, words)
  const began = performance.now()
  for (const tell of watchers) tell()
  // Looks once per frame, so the result is exact to about a frame.
  while (!document.querySelector('.ProseMirror')?.textContent.includes(words)) await frame()
  return performance.now() - began
}
Object.assign(globalThis, { type, write })

export const LiveFile = () => (
  <QueryClientProvider client={sharedQueryClient}>
    <div className="relative h-150 w-200 overflow-auto">
      <MarkdownEditor filename="tour.md" hostPath="/home/ann/tour.md" readOnlyView={null} />
    </div>
  </QueryClientProvider>
)

/** Only the editor's library, with the same text. */
export function BareEditor() {
  const root = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const own = new CSSStyleSheet()
    // Overrides any `content-visibility` from other styles, so that the browser also renders the
    // blocks out of view.
    own.replaceSync('.ProseMirror > * { content-visibility: visible !important }')
    document.adoptedStyleSheets = [own]
    const crepe = new CrepeBuilder({ root: root.current, defaultValue: disk.text })
    void crepe.create()
    return () => void crepe.destroy()
  }, [])
  return <div className="h-150 w-200 overflow-auto" ref={root} />
}
