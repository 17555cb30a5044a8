import { memo, useMemo, useState } from 'react'
import { keepsLineBreaks } from '@tesselwick/shared/line-breaks.ts'
import { MarkdownChatContext, MarkdownSurfaceContext, type MarkdownSurface } from './contexts.ts'
import { DrawnOrPlain } from '../base/drawn-or-plain.tsx'
import { drawElements } from './draw-elements.tsx'
import { dollarFormulas } from './pipeline/backslash-formulas.ts'
import { blockTree, notesTree } from './pipeline/block-tree.ts'
import type { Notes } from './pipeline/references.ts'
import { useStages } from './pipeline/stages.ts'
import { readMarkdown, type MarkdownBlock, type MarkdownReading } from './streaming/document.ts'
import { useHasEntered } from './streaming/use-has-entered.ts'

export type MarkdownProps = MarkdownSurface & {
  /** The text, whole or as far as it has arrived. */
  markdown: string
  /** Whether more text is still arriving. */
  isStreaming?: boolean
  /** In replies, each line of the source is a line. For other texts, that is decided when they are opened. */
  isReply?: boolean
  chatId?: string
  assetVersion?: string
}

/**
 * Renders untrusted Markdown safely. It is split into blocks, so that a text that is streaming in renders again only at its end. Must be
 * inside `Prose`.
 */
export const Markdown = memo(function Markdown(props: MarkdownProps) {
  const { isStreaming, markdown } = props
  return (
    <DrawnOrPlain text={() => markdown} version={isStreaming || markdown}>
      <MarkdownText {...props} />
    </DrawnOrPlain>
  )
})

function MarkdownText(props: MarkdownProps) {
  const { assetVersion, chatId, documentUrl, hideImages, imageKinds, isReply = false, isStreaming = false, markdown } = props
  const source = useMemo(() => (isReply ? dollarFormulas(markdown, isStreaming) : markdown), [isReply, isStreaming, markdown])
  const { blocks, notes } = useReading(source, isStreaming)
  const [keepsLines] = useState(() => isReply || keepsLineBreaks(markdown))
  const chat = useMemo(() => ({ assetVersion, chatId, isStreaming }), [assetVersion, chatId, isStreaming])
  const surface = useMemo(() => ({ documentUrl, hideImages, imageKinds }), [documentUrl, hideImages, imageKinds])
  return (
    <MarkdownChatContext value={chat}>
      <MarkdownSurfaceContext value={surface}>
        {runsOf(blocks).map((run, index) => (
          <BlockRun
            blocks={run}
            isArriving={isStreaming && (index + 1) * RUN_BLOCKS >= blocks.length}
            keepsLines={keepsLines}
            key={index}
          />
        ))}
        {notes && <NotesSection keepsLines={keepsLines} notes={notes} />}
      </MarkdownSurfaceContext>
    </MarkdownChatContext>
  )
}

/** Splits the text into blocks. Continues from the previous result, so that unchanged blocks stay the same objects. */
function useReading(markdown: string, isStreaming: boolean): MarkdownReading {
  const [last, setLast] = useState(() => readMarkdown(markdown, isStreaming))
  if (last.text === markdown && last.isStreaming === isStreaming) return last
  const next = readMarkdown(markdown, isStreaming, last)
  setLast(next)
  return next
}

/** Blocks are compared a run at a time, so that a long text costs no more to draw again than a short one. */
const RUN_BLOCKS = 40

function runsOf(blocks: readonly MarkdownBlock[]): (readonly MarkdownBlock[])[] {
  return Array.from({ length: Math.ceil(blocks.length / RUN_BLOCKS) }, (_, index) =>
    blocks.slice(index * RUN_BLOCKS, (index + 1) * RUN_BLOCKS),
  )
}

type BlockRunProps = { blocks: readonly MarkdownBlock[]; isArriving: boolean; keepsLines: boolean }

const BlockRun = memo(
  ({ blocks, isArriving, keepsLines }: BlockRunProps) => (
    // Each run has its own box, so that new text in one doesn't change the layout of the others.
    <div className="prose-run">
      {blocks.map((block, index) => (
        <PlacedBlock block={block} isArriving={isArriving && index === blocks.length - 1} keepsLines={keepsLines} key={index} />
      ))}
    </div>
  ),
  (before, now) =>
    before.isArriving === now.isArriving &&
    before.keepsLines === now.keepsLines &&
    before.blocks.length === now.blocks.length &&
    before.blocks.every((block, index) => block === now.blocks[index]),
)

type BlockProps = { block: MarkdownBlock; isArriving: boolean; keepsLines: boolean }

/** The key is the block's position, so it keeps its content while later blocks arrive. */
const PlacedBlock = memo(({ block, isArriving, keepsLines }: BlockProps) => (
  <DrawnOrPlain text={() => block.source} version={isArriving || block.source}>
    <Block block={block} isArriving={isArriving} keepsLines={keepsLines} />
  </DrawnOrPlain>
))

function Block({ block, isArriving, keepsLines }: BlockProps) {
  const stages = useStages(block.source, isArriving)
  const hasEntered = useHasEntered(block.arrives && !isArriving)
  const tree = useMemo(() => blockTree(block, stages, { isArriving, keepsLines }), [block, isArriving, keepsLines, stages])
  return drawElements(tree, block.arrives && !hasEntered)
}

function NotesSection({ keepsLines, notes }: { keepsLines: boolean; notes: Notes }) {
  const stages = useStages(useMemo(() => JSON.stringify(notes.definitions), [notes]))
  return useMemo(() => drawElements(notesTree(notes, stages, keepsLines)), [keepsLines, notes, stages])
}
