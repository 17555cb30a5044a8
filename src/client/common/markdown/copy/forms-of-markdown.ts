import type { ElementContent, RootContent } from 'hast'
import { keepsLineBreaks } from '@tesselwick/shared/line-breaks.ts'
import { parseFilesBlock } from '@tesselwick/shared/reply-fences/files-block.ts'
import { parseMessage } from '@tesselwick/shared/reply-fences/message.ts'
import { plainMessage } from '@tesselwick/shared/strip-markdown.ts'
import { nameOf } from '../../../../shared/host-path.ts'
import type { ClipboardForms } from '../../../kit/tools/clipboard-forms.ts'
import { dollarFormulas } from '../pipeline/backslash-formulas.ts'
import { blockTree, notesTree } from '../pipeline/block-tree.ts'
import { frontMatterIds } from '../pipeline/front-matter-panel.ts'
import { readFence } from '../pipeline/read-fence.ts'
import { loadedStages, loadStage, type LoadedStages } from '../pipeline/stages.ts'
import { textOfNode } from '../pipeline/text-of.ts'
import { readMarkdown } from '../streaming/document.ts'
import { element, formsOfTree } from './forms-of-tree.ts'

type Options = {
  /** In a reply, each line of the source is a line. */
  isReply?: boolean
  /** Where a picture can be loaded from. If that is nowhere, its words take its place. */
  pictureAt?: (address: string) => string
  /** The markup that draws a formula. Without it, formulas are copied as their source. */
  formulaMarkup?: (source: string, isBlock: boolean) => string
}

type Drawn = Omit<Options, 'isReply'>

/** Both forms of a Markdown text for the clipboard, the same as it is drawn: as HTML, which can also be printed, and as plain text. */
export async function formsOfMarkdown(markdown: string, { isReply = false, ...drawn }: Options = {}): Promise<Required<ClipboardForms>> {
  await prepareForms()
  return isReply ? formsAtOnce(dollarFormulas(markdown), true, drawn) : formsAtOnce(markdown, keepsLineBreaks(markdown), drawn)
}

/** Loads what reads HTML and formulas. */
export const prepareForms = () => Promise.all([loadStage('html'), loadStage('math')])

/** The same for an event that can't wait. Until `prepareForms` is done, HTML is left out. */
export function formsAtOnce(markdown: string, keepsLines: boolean, drawn: Drawn = {}): Required<ClipboardForms> {
  const { html, math } = loadedStages()
  // The tree only needs the formulas' source.
  if (math) undrawnMath ??= { syntax: math.syntax, tree: [] }
  const stages = { ...(html && { html }), ...(undrawnMath && { math: undrawnMath }) }
  const { blocks, notes } = readMarkdown(markdown, false)
  const trees = blocks.map((block) => blockTree(block, stages, { keepsLines }))
  if (notes) trees.push(notesTree(notes, stages, keepsLines))
  return formsOfTree({ type: 'root', children: trees.flatMap(({ children }) => inWords(children, drawn)) })
}

/** Always the same object, because the parsers are kept by it. */
let undrawnMath: LoadedStages['math']

/** What is drawn as a card or a diagram is copied as its words. */
function inWords(nodes: readonly RootContent[], drawn: Drawn): ElementContent[] {
  const { formulaMarkup, pictureAt } = drawn
  return nodes.flatMap((node): ElementContent[] => {
    if (node.type === 'text') return [node]
    if (node.type !== 'element' || frontMatterIds.has(String(node.properties.id))) return []
    const fence = node.tagName === 'pre' ? readFence(node) : undefined
    if (fence?.language === 'math')
      return [element('p', formulaMarkup ? [{ type: 'raw', value: formulaMarkup(fence.code, true) }] : linesOf(fence.code.split('\n')))]
    if (fence?.language === 'files') return [element('p', linesOf(parseFilesBlock(fence.code).map(nameOf)))]
    if (fence?.language === 'message') return wordsOfMessage(fence.code)
    if (node.tagName === 'img' && pictureAt)
      return [{ ...node, properties: { ...node.properties, src: pictureAt(String(node.properties.src)) } }]
    const isFormula = Array.isArray(node.properties.className) && node.properties.className.includes('math-inline')
    if (isFormula && formulaMarkup) return [{ type: 'raw', value: formulaMarkup(textOfNode(node), false) }]
    return isFormula ? inWords(node.children, drawn) : [{ ...node, children: inWords(node.children, drawn) }]
  })
}

function wordsOfMessage(code: string): ElementContent[] {
  const { body, subject } = parseMessage(code)
  // The card shows and sends the same words.
  const paragraphs = plainMessage(body).split(/\n{2,}/)
  return [subject ?? '', ...paragraphs].filter(Boolean).map((paragraph) => element('p', linesOf(paragraph.split('\n'))))
}

const linesOf = (lines: readonly string[]): ElementContent[] =>
  lines.flatMap((value, index) => [...(index ? [element('br', [])] : []), { type: 'text' as const, value }])
