import { endedIn, wordsInBrackets } from '@tesselwick/shared/markdown/words-in-brackets.ts'
import { linkParts, partOf, type Linking, type Notes, type Part, type References } from '../pipeline/references.ts'
import type { Growth } from '../pipeline/growing-tree.ts'
import { asOneBlock, isPlainAndShort, readBlocks, type BlockReading, type SourceBlock } from './split-blocks.ts'

/** A block of a text with everything needed to render it. Stays the same object as long as it renders the same. */
export type MarkdownBlock = SourceBlock & {
  references?: References
  /** Where words in angle brackets stand in the source, which aren't tags. */
  words?: readonly number[]
  /** Set if the block arrived while the text was streaming in, so that its words appear one by one. */
  arrives: boolean
  /** Keeps what was parsed of a growing block for the next reading. */
  growth?: Growth
}

/** A text as blocks. Given the previous reading of a growing text, only the new part is parsed. */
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
  // Fences and tables would show one character of a two-character line break.
  const source = text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text
  const lexed = !isStreaming && !before && isPlainAndShort(source) ? asOneBlock(source) : readBlocks(source, before?.lexed, isStreaming)
  const parts = lexed.blocks.map(({ source }, index) => {
    const known = before?.parts[index]
    return known?.source === source ? known : partOf(source, known)
  })
  const linking = linkParts(parts, isStreaming, before?.linking)
  const { notes, references } = linking
  // An element may still end in what hasn't arrived yet.
  const ended = isStreaming || !source.includes('<') ? undefined : endedIn(source)
  const blocks = parts.map(({ source }, index): MarkdownBlock => {
    const drawn = before?.blocks[index]
    const own = references[index]
    const words = ended && source.includes('<') ? wordsInBrackets(source, ended) : []
    if (drawn?.source === source && drawn.references?.key === own?.key && String(drawn.words ?? '') === String(words)) return drawn
    // Text that exists at the first render isn't animated, except for the block that is still being written.
    const arrives = drawn?.arrives ?? (isStreaming && (before !== undefined || index === parts.length - 1))
    const { end, goesOn } = lexed.blocks[index]
    return {
      source,
      arrives,
      ...(goesOn && { goesOn }),
      ...(own && { references: own }),
      ...(words.length && { words }),
      ...(end && { end, growth: drawn?.growth ?? {} }),
    }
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
