import type { Node } from '@milkdown/kit/prose/model'
import { Plugin, Selection, TextSelection } from '@milkdown/kit/prose/state'
import { Decoration, DecorationSet, type EditorView } from '@milkdown/kit/prose/view'
import { $prose } from '@milkdown/kit/utils'
import type { Options } from 'remark-stringify'

/** The kinds of callouts and their names. Their icons are in `blocks.css`. */
const KINDS = { caution: 'Caution', important: 'Important', note: 'Note', tip: 'Tip', warning: 'Warning' } as const
type CalloutKind = keyof typeof KINDS

/** Includes the white space after the marker, so that it is hidden too. */
const MARKER = /^\[!(caution|important|note|tip|warning)\][ \t]*/i

/** The range of a callout's marker, such as "[!NOTE]", in the document. */
type Callout = { from: number; to: number; kind: CalloutKind }

/** The callout at a position, if the block quote there starts with a marker. */
export function calloutOf(quote: Node, pos: number): Callout | undefined {
  const opening = quote.firstChild?.type.name === 'paragraph' ? quote.firstChild.firstChild : undefined
  const marker = opening?.isText ? MARKER.exec(opening.text ?? '') : null
  return marker ? { from: pos + 2, to: pos + 2 + marker[0].length, kind: marker[1].toLowerCase() as CalloutKind } : undefined
}

/** Shows callouts as labelled boxes. The marker appears as text while the caret is in it. */
export const calloutDecorations = $prose(() => {
  const plugin: Plugin<DecorationSet> = new Plugin<DecorationSet>({
    state: {
      init: (_, { doc, selection: { head } }) => DecorationSet.create(doc, drawnBetween(doc, 0, doc.content.size, head)),
      apply(tr, before, { doc: old, selection: { head: was } }, { doc, selection: { head } }) {
        // Only search the changed part, because a long text can have hundreds of callouts.
        const changed = tr.docChanged ? changedBlocks(old, doc) : undefined
        const around = head === was && !tr.docChanged ? [] : [tr.mapping.map(was), head].map((pos) => blockAround(doc, pos))
        let set = tr.docChanged ? before.map(tr.mapping, doc) : before
        for (const range of [changed, ...around]) {
          if (!range) continue
          const gone = set.find(range.from, range.to).filter(({ from, to }) => from >= range.from && to <= range.to)
          const now = drawnBetween(doc, range.from, range.to, head)
          if (gone.length) set = set.remove(gone)
          if (now.length) set = set.add(doc, now)
        }
        return set
      },
    },
    props: { decorations: (state) => plugin.getState(state) },
  })
  return plugin
})

type WriteText = NonNullable<NonNullable<Options['handlers']>['text']>

/** Copies a callout's marker without the backslash that would turn it into plain text. */
export const keepCalloutMarkers =
  (write: WriteText): WriteText =>
  (node, parent, state, info) => {
    const text = write(node, parent, state, info)
    const isOpening = parent?.type === 'paragraph' && parent.children[0] === node && state.stack.includes('blockquote')
    return isOpening && MARKER.test(text.replace('\\', '')) ? text.replace(/^\\/, '') : text
  }

/** If a document starts with a callout, puts the caret after its text. At the start, the caret would reveal the marker. */
export function leaveMarker({ dispatch, state: { doc, tr } }: EditorView): void {
  const first = doc.firstChild
  if (first?.type.name === 'blockquote' && calloutOf(first, 0))
    dispatch(tr.setSelection(Selection.near(doc.resolve(first.nodeSize - 1), -1)))
}

type Range = { from: number; to: number }

/** The range from the first changed block of a document to the last. */
function changedBlocks(old: Node, doc: Node): Range | undefined {
  const [before, after] = [old.children, doc.children]
  let [from, start] = [0, 0]
  for (; start < after.length && before[start] === after[start]; start++) from += after[start].nodeSize
  let [to, end] = [doc.content.size, 0]
  for (; end < Math.min(after.length, before.length) - start && before.at(-1 - end) === after.at(-1 - end); end++)
    to -= after[after.length - 1 - end].nodeSize
  return from < to ? { from, to } : undefined
}

function blockAround(doc: Node, pos: number): Range | undefined {
  const place = doc.resolve(Math.min(pos, doc.content.size))
  return place.depth ? { from: place.before(1), to: place.after(1) } : undefined
}

function drawnBetween(doc: Node, from: number, to: number, head: number): Decoration[] {
  const decorations: Decoration[] = []
  doc.nodesBetween(from, to, (node, pos) => {
    const callout = node.type.name === 'blockquote' ? calloutOf(node, pos) : undefined
    if (callout) decorations.push(...drawn(callout, { from: pos, to: pos + node.nodeSize, head }))
    return !node.isTextblock
  })
  return decorations
}

function drawn({ from, kind, to }: Callout, quote: { from: number; to: number; head: number }): Decoration[] {
  const box = Decoration.node(quote.from, quote.to, { class: 'md-callout', 'data-callout': kind })
  if (quote.head >= from && quote.head <= to) return [box, Decoration.inline(from, to, { class: 'md-callout-marker' })]
  return [
    box,
    Decoration.inline(from, to, { class: 'md-callout-hidden' }),
    Decoration.widget(from, (view, place) => label(kind, view, place), { key: `callout-${kind}`, side: -1 }),
  ]
}

function label(kind: CalloutKind, view: EditorView, place: () => number | undefined): HTMLElement {
  const element = document.createElement('span')
  element.className = 'md-callout-label'
  element.contentEditable = 'false'
  element.append(document.createElement('i'), KINDS[kind])
  element.addEventListener('mousedown', (event) => {
    event.preventDefault()
    const at = place()
    const marker = at === undefined ? null : MARKER.exec(view.state.doc.resolve(at).nodeAfter?.text ?? '')
    if (at === undefined || !marker) return
    view.dispatch(view.state.tr.setSelection(TextSelection.create(view.state.doc, at + marker[0].length)))
    view.focus()
  })
  return element
}
