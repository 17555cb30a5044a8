import type { Node } from '@milkdown/kit/prose/model'
import { Plugin, PluginKey } from '@milkdown/kit/prose/state'
import { Decoration, DecorationSet } from '@milkdown/kit/prose/view'
import { $prose } from '@milkdown/kit/utils'
import { followLineMarks, lineMarks } from '../../../../kit/tools/line-marks.ts'
import { balance, type OpenElement } from './html-tree.ts'

/** Elements that only style the text between their tags. */
const STYLES = new Set('abbr b cite code del em i ins kbd mark q s samp small strong sub sup u var'.split(' '))

const key = new PluginKey<DecorationSet>('html-marks')

/** Styles the words between HTML tags accordingly, and hides the tags. */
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
    const at = closes.length === 1 ? open.findLastIndex(({ element }) => element.name === closes[0]) : -1
    if (at < 0) return
    const [begun] = open.splice(at)
    const look = lookOf(begun.element)
    if (!look) return
    const name = `html-${begun.element.name}-${begun.element.attributes}`
    if (begun.to < from) marks.push(Decoration.inline(begun.to, from, look, { key: name }))
    for (const tag of [begun, { from, to }]) marks.push(Decoration.node(tag.from, tag.to, { class: 'is-drawn' }, { key: 'html-tag' }))
  })
  return marks
}

function lookOf({ attributes, name }: OpenElement): Record<string, string> | undefined {
  if (STYLES.has(name)) return { nodeName: name }
  if (name !== 'a') return undefined
  const href = /\bhref\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))/i.exec(attributes)
  const address = href?.[1] ?? href?.[2] ?? href?.[3]
  return address ? { class: 'md-html-link', 'data-href': address, title: address } : undefined
}

const blocksKey = new PluginKey<DecorationSet>('html-blocks')

/** Styles the blocks between an opening and a closing piece of HTML as if they were inside that element. */
export const htmlBlockMarks = $prose(
  () =>
    new Plugin<DecorationSet>({
      key: blocksKey,
      state: {
        init: (_, { doc }) => drawnBlocks(doc, DecorationSet.empty),
        apply: ({ doc, docChanged, mapping }, marks) => (docChanged ? drawnBlocks(doc, marks.map(mapping, doc)) : marks),
      },
      props: { decorations: (state) => blocksKey.getState(state) },
    }),
)

/**
 * The decorations of the blocks inside HTML. Creating them takes long in a long text, so they are only replaced if any has changed, which
 * is rare while typing.
 */
function drawnBlocks(doc: Node, known: DecorationSet): DecorationSet {
  const wanted = blocksInHtml(doc)
  const marks = known.find()
  const isSame = ({ classes, from, to }: BlockMark, index: number) =>
    marks[index].from === from && marks[index].to === to && marks[index].spec.key === classes
  if (wanted.length === marks.length && wanted.every(isSame)) return known
  return DecorationSet.create(
    doc,
    wanted.map(({ classes, from, to }) => Decoration.node(from, to, { class: classes }, { key: classes })),
  )
}

type BlockMark = { from: number; to: number; classes: string }

function blocksInHtml(doc: Node): BlockMark[] {
  const marks: BlockMark[] = []
  const open: OpenElement[] = []
  doc.forEach((block, from) => {
    const html = block.childCount === 1 && block.firstChild?.type.name === 'html' ? String(block.firstChild.attrs.value) : undefined
    if (html === undefined && !open.length) return
    const { closes, opens } = html === undefined ? NEITHER : balance(html)
    for (const name of closes) {
      const at = open.findLastIndex((element) => element.name === name)
      if (at >= 0) open.length = at
    }
    open.push(...opens)
    const align = open.findLast(({ attributes }) => ALIGN.test(attributes))
    const classes = [
      open.some(({ name }) => name === 'details') && 'md-in-details',
      align && `md-align-${ALIGN.exec(align.attributes)?.[1].toLowerCase()}`,
    ]
    const drawn = classes.filter(Boolean).join(' ')
    if (drawn) marks.push({ from, to: from + block.nodeSize, classes: drawn })
  })
  return marks
}

const NEITHER = { closes: [], opens: [] }
const ALIGN = /\balign\s*=\s*["']?(center|right)\b/i
