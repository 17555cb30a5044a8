import type { Node } from '@milkdown/kit/prose/model'
import { Plugin, PluginKey, TextSelection, type Command, type EditorState, type Transaction } from '@milkdown/kit/prose/state'
import { Decoration, DecorationSet } from '@milkdown/kit/prose/view'
import { needsMarks } from './composition.ts'

/** A line that begins with a list's marker. */
export type ListLine = { marker: string; next: string; start: number }
type ListsState = {
  /** Where the line starts whose marker the editor wrote itself. */
  carried?: number
  marks: DecorationSet
}
type ListsMeta = { carried: number | undefined } | 'measured'

const MARKER = /^([ \t]*)(?:([-*+•–])|(\d{1,9})([.)]))([ \t]+)/
/** A marker typed out of habit behind the one that was carried on; the first group is what stays. */
const DOUBLED_MARKERS = [/^([ \t]*[-*+•–][ \t]+)[-*+•–][ \t]$/, /^([ \t]*\d+[.)][ \t]+)(?:\d+[.)]|[-*+•–])[ \t]$/]

export const listsKey = new PluginKey<ListsState>('prompt-lists')

/** Hangs the wrapped lines of list items under their first word. */
export const promptListsPlugin = (): Plugin<ListsState> => {
  let widthOf: ((text: string) => number) | undefined
  const marksOf = (doc: Node) => {
    const marks: Decoration[] = []
    if (widthOf) {
      doc.forEach((paragraph, offset) => {
        const marker = listLineOf(paragraph, offset + 1)?.marker
        if (marker === undefined || !widthOf) return
        const style = `--prompt-hang: ${widthOf(marker).toFixed(1)}px`
        marks.push(Decoration.node(offset, offset + paragraph.nodeSize, { class: 'prompt-list-line', style }))
      })
    }
    return marks.length ? DecorationSet.create(doc, marks) : DecorationSet.empty
  }
  return new Plugin<ListsState>({
    key: listsKey,
    state: {
      init: (_, { doc }) => ({ marks: marksOf(doc) }),
      apply(transaction, state, _, { doc, selection }) {
        const meta = transaction.getMeta(listsKey) as ListsMeta | undefined
        const mapped = state.carried === undefined ? undefined : transaction.mapping.map(state.carried, -1)
        const carried = typeof meta === 'object' ? meta.carried : mapped
        return {
          carried: carried === selection.$head.start() ? carried : undefined,
          marks: meta === 'measured' || needsMarks(transaction) ? marksOf(doc) : state.marks.map(transaction.mapping, doc),
        }
      },
    },
    appendTransaction: (transactions, _, state) =>
      transactions.some(({ docChanged }) => docChanged) ? collapseTypedMarker(state) : undefined,
    props: { decorations: (state) => listsKey.getState(state)?.marks },
    view(view) {
      let ruler: CanvasRenderingContext2D | null | undefined
      const widths = new Map<string, number>()
      widthOf = (text) => {
        const width = widths.get(text) ?? (ruler ??= rulerFor(view.dom))?.measureText(text).width ?? 0
        widths.set(text, width)
        return width
      }
      queueMicrotask(() => {
        if (!view.isDestroyed) view.dispatch(view.state.tr.setMeta(listsKey, 'measured' satisfies ListsMeta))
      })
      return {}
    },
  })
}

/** Measures text in an element's font. Making one takes a frame's time, and most messages have no list. */
function rulerFor(element: Element): CanvasRenderingContext2D | null {
  const context = document.createElement('canvas').getContext('2d')
  const { fontFamily, fontSize, fontStyle, fontWeight } = getComputedStyle(element)
  if (context) context.font = `${fontStyle} ${fontWeight} ${fontSize} ${fontFamily}`
  return context
}

/** The list line that a paragraph is, given where its content starts, or nothing. */
export function listLineOf(paragraph: Node, start: number): ListLine | undefined {
  const match = MARKER.exec(paragraph.firstChild?.text ?? '')
  if (!match) return undefined
  const [marker, indent, bullet, number, delimiter, space] = match
  return { marker, next: `${indent}${bullet ?? `${Number(number) + 1}${delimiter}`}${space}`, start }
}

const caretListLine = ({ selection: { $from } }: EditorState) => listLineOf($from.parent, $from.start())

/** Starts a new line inside a list: the next item, or the end of the list after an empty one. */
export const continueList: Command = (state, dispatch) => {
  const line = caretListLine(state)
  const { $from, empty, from } = state.selection
  if (!line || from < line.start + line.marker.length) return false
  if (empty && $from.parent.textContent === line.marker && $from.parent.content.size === line.marker.length) {
    dispatch?.(state.tr.delete(line.start, line.start + line.marker.length).scrollIntoView())
    return true
  }
  const transaction = state.tr.deleteSelection().split(from)
  const start = from + 2
  transaction.insertText(line.next, start)
  transaction.setSelection(TextSelection.create(transaction.doc, start + line.next.length))
  dispatch?.(transaction.setMeta(listsKey, { carried: start } satisfies ListsMeta).scrollIntoView())
  return true
}

/** Takes back a marker that was typed behind the one that the editor wrote. */
export function collapseTypedMarker(state: EditorState): Transaction | undefined {
  const { $head, empty } = state.selection
  const start = $head.start()
  const { firstChild, childCount, content } = $head.parent
  if (!empty || listsKey.getState(state)?.carried !== start || childCount !== 1 || $head.parentOffset !== content.size) return undefined
  const text = firstChild?.text ?? ''
  const kept = DOUBLED_MARKERS.map((pattern) => pattern.exec(text)?.[1]).find((marker) => marker !== undefined)
  if (kept === undefined) return undefined
  return state.tr.delete(start + kept.length, $head.pos).setMeta(listsKey, { carried: undefined } satisfies ListsMeta)
}
