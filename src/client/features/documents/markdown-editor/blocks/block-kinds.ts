/*
 * Translates between the editor's document nodes and the block kinds that a person can choose. To
 * change a block's kind, its content is first flattened into lines of inline content, and new
 * blocks are then built from those lines. The lines are the only thing passed between the two
 * steps, so nesting and block attributes don't survive, while marks do unless the target is code.
 */
import { Fragment, type Node, type Schema } from '@milkdown/kit/prose/model'
import { SerializerState } from '@milkdown/kit/transformer'
import type { Root } from 'mdast'
import remarkGfm from 'remark-gfm'
import remarkStringify from 'remark-stringify'
import { unified } from 'unified'
import { FORMULA_SYNTAX } from '../../../../common/markdown/pipeline/formula-syntax.ts'
import { calloutOf } from './callouts.ts'

export type BlockKind = 'text' | 'h1' | 'h2' | 'h3' | 'bullet' | 'ordered' | 'task' | 'quote' | 'code'
export type ListKind = Extract<BlockKind, 'bullet' | 'ordered' | 'task'>

export const isListKind = (kind: BlockKind): kind is ListKind => kind === 'bullet' || kind === 'ordered' || kind === 'task'
export const isList = (node: Node | undefined): boolean => node?.type.name === 'bullet_list' || node?.type.name === 'ordered_list'

/**
 * Undefined means that the block has no kind here, as with a heading of level 4, which lies beyond
 * the end of HEADINGS. An item without a checkbox needs its parent to be told apart as ordered;
 * without one it counts as a bullet.
 */
export function kindOf(node: Node, parent?: Node): BlockKind | undefined {
  const isTask = (item: Node | null) => typeof item?.attrs.checked === 'boolean'
  switch (node.type.name) {
    case 'paragraph':
      return 'text'
    case 'heading':
      return HEADINGS[node.attrs.level - 1]
    case 'blockquote':
      return 'quote'
    case 'code_block':
      return 'code'
    case 'list_item':
      return isTask(node) ? 'task' : parent?.type.name === 'ordered_list' ? 'ordered' : 'bullet'
    case 'bullet_list':
      // The first item decides for the whole list.
      return isTask(node.firstChild) ? 'task' : 'bullet'
    case 'ordered_list':
      return 'ordered'
    default:
      return undefined
  }
}
const HEADINGS = ['h1', 'h2', 'h3'] as const

/** The lines of text in a block, at any depth. There is always at least one. */
export function linesOf(block: Node, schema: Schema): Fragment[] {
  // ProseMirror doesn't allow empty text nodes, so an empty line of code becomes an empty
  // fragment.
  if (block.type.spec.code) return block.textContent.split('\n').map((line) => (line ? Fragment.from(schema.text(line)) : Fragment.empty))
  if (block.inlineContent) return [block.content]
  // Containers are flattened depth first, so a list item with a nested list gives its own line and
  // then those of the nested items.
  const lines = withoutMarker(block).children.flatMap((child) => linesOf(child, schema))
  return lines.length ? lines : [Fragment.empty]
}

/** Removes the marker of a callout that is turned into something else. Otherwise the marker would remain as text. */
function withoutMarker(block: Node): Node {
  const callout = block.type.name === 'blockquote' ? calloutOf(block, 0) : undefined
  const opening = block.firstChild
  if (!callout || !opening) return block
  const length = callout.to - callout.from
  // If the marker fills the first text node and a line break follows, the break goes too, or the
  // text would start with an empty line. A marker of 7 characters is then cut at 8, since the
  // break has size 1.
  const isBroken = opening.maybeChild(1)?.type.name === 'hardbreak' && opening.firstChild?.nodeSize === length
  return block.copy(block.content.replaceChild(0, opening.cut(length + Number(isBroken))))
}

/** Creates blocks of a kind with these lines. */
export function build(kind: BlockKind, lines: readonly Fragment[], schema: Schema): Node[] {
  const { blockquote, bullet_list, code_block, heading, list_item, ordered_list, paragraph } = schema.nodes
  const paragraphs = lines.map((line) => paragraph.create(null, line))
  // Each line becomes an item of its own. The attributes come from a function because ordered
  // items need their index for the label: index 0 gives "1.".
  const items = (attrs: (index: number) => object) =>
    paragraphs.map((line, index) => list_item.create({ ...attrs(index), spread: false }, line))
  switch (kind) {
    case 'text':
      return paragraphs
    case 'h1':
    case 'h2':
    case 'h3':
      // The position in HEADINGS gives the level, the reverse of the lookup in kindOf: 'h2' is at
      // index 1 and becomes level 2.
      return lines.map((line) => heading.create({ level: HEADINGS.indexOf(kind) + 1 }, inOneLine(line, schema)))
    case 'quote':
      return [blockquote.create(null, paragraphs)]
    case 'bullet':
    case 'task':
      return [
        bullet_list.create(
          { spread: false },
          items(() => ({ checked: kind === 'task' ? false : null, label: '•', listType: 'bullet' })),
        ),
      ]
    case 'ordered':
      return [
        ordered_list.create(
          { order: 1, spread: false },
          items((index) => ({ label: `${index + 1}.`, listType: 'ordered' })),
        ),
      ]
    case 'code': {
      // Code holds plain text only, so marks are dropped and inline nodes that aren't text are
      // replaced by what inMarkdown returns.
      const text = lines.map((line) => line.textBetween(0, line.size, null, inMarkdown)).join('\n')
      return [code_block.create(null, text ? schema.text(text) : null)]
    }
  }
}

const writer = unified().use(remarkStringify).use(remarkGfm).use(FORMULA_SYNTAX).freeze()

/** Returns what isn't text, such as a picture between the words, as it is written in the file. */
function inMarkdown(node: Node): string {
  const { schema, spec } = node.type
  if (spec.leafText) return spec.leafText(node)
  // The serializer works on a whole document, so the node is wrapped in a paragraph and a root.
  // The trim takes off the line end that this adds.
  const line = schema.nodes.paragraph.create(null, node)
  const tree = new SerializerState(schema).run(schema.topNodeType.create(null, line)).build()
  return writer.stringify(tree as unknown as Root).trim()
}

/** A heading has to be a single line in the file. */
const inOneLine = (line: Fragment, schema: Schema): Fragment =>
  Fragment.from(line.content.map((node) => (node.type.name === 'hardbreak' ? schema.text(' ', node.marks) : node)))
