import { linkParts, partOf, type Linking, type Notes, type Part, type References } from '../pipeline/references.ts'
import type { Growth } from '../pipeline/growing-tree.ts'
import { asOneBlock, isPlainAndShort, readBlocks, type BlockReading, type SourceBlock } from './split-blocks.ts'

/** One block of a text with all that it needs to be drawn. The same object as long as it draws alike. */
export type MarkdownBlock = SourceBlock & {
  references?: References
  /** It came while the text arrived, so its words enter one by one. */
  arrives: boolean
  /** Keeps what was drawn of a block that grows, from one reading of it to the next. */
  growth?: Growth
}

/** A text as blocks. Reading the grown text against the last reading costs what was added, not what stands. */
export type MarkdownReading = {
  text: string
  blocks: readonly MarkdownBlock[]
  isStreaming: boolean
  lexed: BlockReading
  linking: Linking
  notes?: Notes
  parts: readonly Part[]
}

export function readMarkdown(text: string, isStreaming: boolean, before?: MarkdownReading): MarkdownReading {
  // Lines of other systems end in two characters, of which fences and tables would show one.
  const source = text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text
  const lexed = !isStreaming && !before && isPlainAndShort(source) ? asOneBlock(source) : readBlocks(source, before?.lexed, isStreaming)
  const parts = lexed.blocks.map(({ source }, index) => {
    const known = before?.parts[index]
    return known?.source === source ? known : partOf(source, known)
  })
  const linking = linkParts(parts, isStreaming, before?.linking)
  const { notes, references } = linking
  const blocks = parts.map(({ source }, index): MarkdownBlock => {
    const drawn = before?.blocks[index]
    const own = references[index]
    if (drawn?.source === source && drawn.references?.key === own?.key) return drawn
    // A text that is there as it is first drawn does not enter, but for the block that is being written.
    const arrives = drawn?.arrives ?? (isStreaming && (before !== undefined || index === parts.length - 1))
    const { end, goesOn } = lexed.blocks[index]
    return { source, arrives, ...(goesOn && { goesOn }), ...(own && { references: own }), ...(end && { end, growth: drawn?.growth ?? {} }) }
  })
  return {
    text,
    blocks,
    isStreaming,
    lexed,
    linking,
    parts,
    ...(notes && { notes: notes.key === before?.notes?.key ? before.notes : notes }),
  }
}
