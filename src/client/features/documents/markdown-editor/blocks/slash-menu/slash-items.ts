import type { Ctx } from '@milkdown/kit/ctx'
import { createTable } from '@milkdown/kit/preset/gfm'
import { Fragment, type Node, type Schema } from '@milkdown/kit/prose/model'
import {
  Code,
  Heading1,
  Heading2,
  Heading3,
  Image,
  Info,
  List,
  ListOrdered,
  ListTodo,
  Minus,
  Paperclip,
  Sigma,
  Table,
  TextQuote,
  Type,
  Workflow,
  type LucideIcon,
} from 'lucide-react'
import { build, type BlockKind } from '../block-kinds.ts'

export const GROUPS = { text: 'Text', list: 'Lists', advanced: 'Insert' } as const

export type SlashItem = {
  group: keyof typeof GROUPS
  icon: LucideIcon
  label: string
  /** More words that find the item. */
  also?: string
} & (
  | {
      /** Creates the blocks that replace the line. */
      blocks: (schema: Schema, ctx: Ctx) => Node[]
      /** Set if a list item can become this too. */
      kind?: BlockKind
    }
  | {
      /** The types of files to choose from, which are put beside the document and linked. "" allows all types. */
      files: string
    }
)

const kind = (group: SlashItem['group'], icon: LucideIcon, label: string, to: BlockKind, also?: string): SlashItem => ({
  group,
  icon,
  label,
  also,
  kind: to,
  blocks: (schema) => build(to, [Fragment.empty], schema),
})
const code = (icon: LucideIcon, label: string, language: string, also: string): SlashItem => ({
  group: 'advanced',
  icon,
  label,
  also,
  blocks: ({ nodes }) => [nodes.code_block.create({ language })],
})

const ITEMS: readonly SlashItem[] = [
  kind('text', Type, 'Text', 'text', 'paragraph plain'),
  kind('text', Heading1, 'Heading 1', 'h1', 'h1 title'),
  kind('text', Heading2, 'Heading 2', 'h2', 'h2'),
  kind('text', Heading3, 'Heading 3', 'h3', 'h3'),
  kind('text', TextQuote, 'Quote', 'quote', 'blockquote'),
  { group: 'text', icon: Info, label: 'Callout', also: 'note tip warning important caution box', blocks: (schema) => [newCallout(schema)] },
  { group: 'text', icon: Minus, label: 'Divider', also: 'line rule hr', blocks: ({ nodes }) => [nodes.hr.create()] },
  kind('list', List, 'Bullet list', 'bullet', 'ul unordered'),
  kind('list', ListOrdered, 'Numbered list', 'ordered', 'ol ordered'),
  kind('list', ListTodo, 'Task list', 'task', 'todo checkbox'),
  { group: 'advanced', icon: Image, label: 'Image', also: 'picture photo', files: 'image/*' },
  { group: 'advanced', icon: Paperclip, label: 'File', also: 'attachment document', files: '' },
  {
    group: 'advanced',
    icon: Table,
    label: 'Table',
    also: 'grid columns rows',
    blocks: (_schema, ctx) => [unaligned(createTable(ctx, 3, 3))],
  },
  code(Code, 'Code', '', 'fence program'),
  code(Sigma, 'Formula', 'LaTeX', 'math latex equation'),
  code(Workflow, 'Diagram', 'mermaid', 'mermaid chart flow'),
]

/** The items that match a query. Each word must begin a word of the item. */
export function slashItems(query: string): readonly SlashItem[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  if (!words.length) return ITEMS
  return ITEMS.filter(({ also = '', label }) => {
    const all = `${label} ${also}`.toLowerCase().split(' ')
    return words.every((word) => all.some((other) => other.startsWith(word)))
  })
}

/** Text is left-aligned by default, so it needs no marker in the file. */
const unaligned = (node: Node): Node =>
  node.isTextblock
    ? node
    : node.type.create({ ...node.attrs, ...('alignment' in node.attrs && { alignment: null }) }, node.children.map(unaligned))

function newCallout(schema: Schema): Node {
  const { blockquote, hardbreak, paragraph } = schema.nodes
  const marker = schema.text('[!NOTE]')
  return blockquote.create(null, paragraph.create(null, hardbreak ? [marker, hardbreak.create({ isInline: true })] : marker))
}
