import type { Node } from '@milkdown/kit/prose/model'
import { closeHistory } from '@milkdown/kit/prose/history'
import { Plugin, PluginKey, type Transaction } from '@milkdown/kit/prose/state'
import type { EditorView } from '@milkdown/kit/prose/view'
import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { findPaths, pathToQuote } from '../../../../common/files/typed-path/paths-in-text.ts'
import { dispatchOwnStep, endStep } from './own-step.ts'
import { textWithStandIns } from './paths.ts'

/** A pasted path that is being looked up on disk. */
type PendingPath = { id: number; from: number; to: number; text: string; time: number }
type Meta = { add: PendingPath } | { settled: number }

/** A later answer is ignored, because the person has read the line by then. */
const PASTED_PATH_LOOK_MS = 1500

const pastedPathsKey = new PluginKey<readonly PendingPath[]>('pasted-paths')

export const pastedPathsPlugin = new Plugin<readonly PendingPath[]>({
  key: pastedPathsKey,
  state: {
    init: () => [],
    apply(transaction, pending) {
      const meta = transaction.getMeta(pastedPathsKey) as Meta | undefined
      const moved = transaction.docChanged
        ? pending.map((path) => ({ ...path, from: transaction.mapping.map(path.from), to: transaction.mapping.map(path.to, -1) }))
        : pending
      if (!meta) return moved
      return 'add' in meta ? [...moved, meta.add] : moved.filter(({ id }) => id !== meta.settled)
    },
  },
})

let lastId = 0

type Paths = { platform: string; homeDir: string; missingPaths?: (paths: string[]) => Promise<string[]> }

/** Inserts a paste. If the disk says that it is a path that needs quotes to stay whole, adds them. */
export function dispatchPaste(view: EditorView, transaction: Transaction, text: string, { homeDir, missingPaths, platform }: Paths): void {
  const path = missingPaths && pathToQuote(text, platform)
  if (!path) return dispatchOwnStep(view, transaction)
  const id = ++lastId
  const { to } = transaction.selection
  const add = { id, from: to - text.length, to, text, time: transaction.time }
  view.dispatch(closeHistory(transaction).setMeta(pastedPathsKey, { add } satisfies Meta))
  missingPaths([expandHomePath(path.shown, homeDir)]).then(
    (missing) => settlePastedPath(view, id, missing.length === 0, platform),
    // If the lookup fails, leave the paste as it is.
    () => settlePastedPath(view, id, false, platform),
  )
}

function settlePastedPath(view: EditorView, id: number, isThere: boolean, platform: string): void {
  const pending = view.isDestroyed ? undefined : pastedPathsKey.getState(view.state)?.find((path) => path.id === id)
  if (!pending) return
  const transaction = view.state.tr.setMeta(pastedPathsKey, { settled: id } satisfies Meta)
  const isInTime = Date.now() - pending.time <= PASTED_PATH_LOOK_MS
  if (isThere && isInTime && !view.composing && quotesFind(view.state.doc, pending, platform)) {
    // The paste's own time puts the quotes into the same undo step.
    transaction.insertText('"', pending.to).insertText('"', pending.from).setTime(pending.time)
  }
  view.dispatch(transaction)
  endStep(view)
}

/** Whether the pasted text is still there, and would read as one path in quotes. */
function quotesFind(doc: Node, { from, text, to }: PendingPath, platform: string): boolean {
  if (from >= to || to > doc.content.size) return false
  const $from = doc.resolve(from)
  if (!$from.sameParent(doc.resolve(to)) || !$from.parent.isTextblock) return false
  const line = textWithStandIns($from.parent)
  const start = $from.parentOffset
  const end = start + to - from
  if (line.slice(start, end) !== text) return false
  const quoted = `${line.slice(0, start)}"${text}"${line.slice(end)}`
  return findPaths(quoted, platform).some((path) => path.quoted && path.from === start + 1 && path.to === end + 1)
}
