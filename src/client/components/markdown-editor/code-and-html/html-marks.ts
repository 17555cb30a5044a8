/*
 * Shows the effect of raw HTML in the editor through decorations alone, so the document keeps its
 * tags as they are. Both plugins walk nodes in order with a stack of open elements:
 * `htmlWordMarks` pairs tags within one line and keeps its marks in plugin state, while
 * `htmlBlockMarks` pairs them across top-level blocks and works its marks out from the document
 * anew.
 */
import type { Node } from '@milkdown/kit/prose/model'
import { Plugin, PluginKey } from '@milkdown/kit/prose/state'
import { Decoration, DecorationSet } from '@milkdown/kit/prose/view'
import { $prose } from '@milkdown/kit/utils'
import { followLineMarks, lineMarks } from '../../composer/plugins/line-marks.ts'
import { balance, type OpenElement } from './html-tree.ts'

/** Elements that say how words look. Between their tags the words look so. */
const STYLES = new Set('abbr b cite code del em i ins kbd mark q s samp small strong sub sup u var'.split(' '))

const key = new PluginKey<DecorationSet>('html-marks')

/** Draws words between HTML tags as the tags say, and hides the tags. */
export const htmlWordMarks = $prose(
  () =>
    new Plugin<DecorationSet>({
      key,
      state: {
        init: (_, { doc }) => lineMarks(doc, marksOf),
        apply: (transaction, marks) => followLineMarks(marks, transaction, marksOf),
      },
      props: { decorations: (state) => key.getState(state) },
    }),
)

/**
 * `start` is the position where the block's content begins. A line nested at `offset` has its own
 * content one further, past its opening token.
 */
function marksOf(block: Node, start: number): Decoration[] {
  if (block.isTextblock) return marksInLine(block, start)
  const marks: Decoration[] = []
  block.descendants((line, offset) => {
    if (line.isTextblock) marks.push(...marksInLine(line, start + offset + 1))
    return !line.isTextblock
  })
  return marks
}

function marksInLine(line: Node, start: number): Decoration[] {
  const marks: Decoration[] = []
  const open: { element: OpenElement; from: number; to: number }[] = []
  line.forEach((node, offset) => {
    if (node.type.name !== 'html') return
    const [from, to] = [start + offset, start + offset + node.nodeSize]
    const { closes, opens } = balance(String(node.attrs.value))
    if (opens.length === 1) open.push({ element: opens[0], from, to })
    // The innermost open element of that name is the match.
    const at = closes.length === 1 ? open.findLastIndex(({ element }) => element.name === closes[0]) : -1
    if (at < 0) return
    // Takes out the match and all opened after it: in `<b><i></b>` the unclosed `i` goes too, and
    // a later `</i>` finds nothing.
    const [begun] = open.splice(at)
    const look = lookOf(begun.element)
    if (!look) return
    const name = `html-${begun.element.name}-${begun.element.attributes}`
    // Tags with nothing between them have no words to mark.
    if (begun.to < from) marks.push(Decoration.inline(begun.to, from, look, { key: name }))
    for (const tag of [begun, { from, to }]) marks.push(Decoration.node(tag.from, tag.to, { class: 'is-drawn' }, { key: 'html-tag' }))
  })
  return marks
}

function lookOf({ attributes, name }: OpenElement): Record<string, string> | undefined {
  if (STYLES.has(name)) return { nodeName: name }
  if (name !== 'a') return undefined
  // The value may stand in double quotes, single quotes or none, hence three groups of which one
  // at most is filled.
  const href = /\bhref\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))/i.exec(attributes)
  const address = href?.[1] ?? href?.[2] ?? href?.[3]
  return address ? { class: 'md-html-link', 'data-href': address, title: address } : undefined
}

/** Draws the blocks between two pieces of HTML as standing in what these begin and end. */
export const htmlBlockMarks = $prose(
  () =>
    new Plugin({
      props: {
        decorations({ doc }) {
          const marks: Decoration[] = []
          const open: OpenElement[] = []
          doc.forEach((block, offset) => {
            const html = block.childCount === 1 && block.firstChild?.type.name === 'html' ? String(block.firstChild.attrs.value) : undefined
            const { closes, opens } = html === undefined ? NEITHER : balance(html)
            for (const name of closes) {
              const at = open.findLastIndex((element) => element.name === name)
              // Cuts the stack at the match, which also drops what was left open inside it.
              if (at >= 0) open.length = at
            }
            // Closing comes before this and opening counts at once: with `<div align="center">`, a
            // paragraph and `</div>` as three blocks, the first two are centred and the third is
            // not.
            const around = [...open, ...opens]
            const isInside = around.some(({ name }) => name === 'details')
            // The innermost alignment wins.
            const align = around.findLast(({ attributes }) => ALIGN.test(attributes))
            const classes = [isInside && 'md-in-details', align && `md-align-${ALIGN.exec(align.attributes)?.[1].toLowerCase()}`].filter(
              Boolean,
            )
            if (classes.length) marks.push(Decoration.node(offset, offset + block.nodeSize, { class: classes.join(' ') }))
            open.push(...opens)
          })
          return marks.length ? DecorationSet.create(doc, marks) : null
        },
      },
    }),
)

const NEITHER = { closes: [], opens: [] }
const ALIGN = /\balign\s*=\s*["']?(center|right)\b/i
