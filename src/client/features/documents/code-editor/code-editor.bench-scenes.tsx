/*
 * Serves a generated text of about five million characters from memory through scripted RPC
 * handlers, and renders it in two scenes: the complete file editor, and a bare CodeMirror view as
 * the baseline. Both start from the same `disk.text`. The global `type` presses keys in whichever
 * scene is on the page and returns the time that they took.
 */
import { history } from '@codemirror/commands'
import { EditorView, lineNumbers } from '@codemirror/view'
import { os } from '@orpc/server'
import { QueryClientProvider } from '@tanstack/react-query'
import { useEffect, useRef } from 'react'
import { applyTextEdits, type TextEdit } from '../../../../shared/text-edits.ts'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'

const disk = { text: '', version: 0 }
for (let number = 0; disk.text.length < 5_000_000; number++)
  disk.text += `export function stop${number}(town: string) {\n  return { town, nights: ${number}, cost: 'about ${number * 12} euros' }\n}\n\n`

serveInPage({
  files: {
    read: os.handler(() => ({ content: disk.text, version: String(disk.version), saveable: true })),
    readNewer: os.handler(() => null),
    write: os.handler(({ input }) => {
      const { content } = input as unknown as { content: string | TextEdit[] }
      // A save sends either the whole text or only edits, which apply to what the previous save
      // left on the disk.
      disk.text = typeof content === 'string' ? content : applyTextEdits(disk.text, content)
      return { ok: true, version: String(++disk.version) }
    }),
    live: { info: os.handler(async function* () {}) },
  },
})
/**
 * Static imports would be evaluated before `serveInPage` runs, so these modules are loaded here,
 * once the handlers are in place.
 */
const { CodeFileEditor } = await import('./code-file-editor.tsx')
const { sharedQueryClient } = await import('../../../common/base/rpc/query-client.ts')

const KEYS = 60
const BETWEEN_KEYS_MS = 30

/** Returns the total time in milliseconds from each key press to the frame that shows it. */
async function type(): Promise<number> {
  document.querySelector<HTMLElement>('.cm-content')?.focus()
  let spent = 0
  for (let key = 0; key < KEYS; key++) {
    const began = performance.now()
    document.execCommand('insertText', false, 'x')
    await new Promise(requestAnimationFrame)
    // Animation frame callbacks run before the browser paints. The timeout that follows lets the
    // rendering of that frame count too.
    await new Promise((resolve) => setTimeout(resolve))
    spent += performance.now() - began
    // This pause comes after the time was added, so it isn't part of the result.
    await new Promise((resolve) => setTimeout(resolve, BETWEEN_KEYS_MS))
  }
  return spent
}
Object.assign(globalThis, { type })

export const LiveFile = () => (
  <QueryClientProvider client={sharedQueryClient}>
    <div className="relative h-150 w-200">
      <CodeFileEditor beginning={null} filename="tour.ts" hostPath="/home/ann/tour.ts" variant="code" wrapLines />
    </div>
  </QueryClientProvider>
)

/** Only the editor's library, with the same text. */
export function BareEditor() {
  const parent = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (!parent.current) return undefined
    const extensions = [lineNumbers(), history(), EditorView.lineWrapping, EditorView.theme({ '&': { height: '100%' } })]
    const view = new EditorView({ doc: disk.text, extensions, parent: parent.current })
    return () => view.destroy()
  }, [])
  return <div className="h-150 w-200" ref={parent} />
}
