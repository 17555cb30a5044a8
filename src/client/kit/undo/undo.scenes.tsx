/*
 * Sets up a page with one of each place to write in: a rich text editor, a code editor, a plain
 * input and a controlled textarea. The undo keys are installed for the whole window while the
 * component is mounted, and the editors bring their own histories. Notices and a few globals let a
 * test raise offers and see which were taken.
 */
import { EditorView as CodeView } from '@codemirror/view'
import { baseKeymap } from '@milkdown/kit/prose/commands'
import { redo, undo } from '@milkdown/kit/prose/history'
import { keymap } from '@milkdown/kit/prose/keymap'
import { Schema } from '@milkdown/kit/prose/model'
import { EditorState } from '@milkdown/kit/prose/state'
import { EditorView } from '@milkdown/kit/prose/view'
import { useEffect, useState } from 'react'
import { toast, Toaster } from '../ui/toast/index.ts'
import { codeHistory } from './code-history.ts'
import { installUndoKeys } from './install-undo-keys.ts'
import { proseHistory } from './prose-history.ts'
import { pressUndoKey } from './undo-keys.ts'

const schema = new Schema({ nodes: { doc: { content: 'paragraph+' }, paragraph: { content: 'text*', toDOM: () => ['p', 0] }, text: {} } })
const ended: string[] = []
Object.assign(window, { ended, pressUndoKey, toast })

/**
 * Defined outside the component so that the ref stays the same between renders. Otherwise each
 * letter typed in Note would destroy the editor and its history.
 */
const mountProse = (element: HTMLElement | null) => {
  if (!element) return undefined
  // The undo command declines when nothing is left to undo, and the key then goes on to the
  // history plugin's own handler.
  const plugins = [keymap({ 'Mod-z': undo, 'Shift-Mod-z': redo }), keymap(baseKeymap), proseHistory()]
  const view = new EditorView(element, {
    state: EditorState.create({ plugins, schema }),
    attributes: { 'aria-label': 'Prose', role: 'textbox' },
  })
  return () => view.destroy()
}
const mountCode = (element: HTMLElement | null) => {
  if (!element) return undefined
  const view = new CodeView({ extensions: [codeHistory(), CodeView.contentAttributes.of({ 'aria-label': 'Code' })], parent: element })
  return () => view.destroy()
}

/** All kinds of places to write in, of which one is controlled by its owner. */
export function Places() {
  const [note, setNote] = useState('')
  // The function that installing returns serves as the effect's cleanup.
  useEffect(installUndoKeys, [])
  return (
    <main>
      <div className="whitespace-pre-wrap" id="prose" ref={mountProse} />
      <div ref={mountCode} />
      <input aria-label="Name" />
      <textarea aria-label="Note" onChange={({ target }) => setNote(target.value)} value={note} />
      <output>{note}</output>
      <button onClick={() => setNote('')} type="button">
        Clear
      </button>
      <Toaster />
    </main>
  )
}
