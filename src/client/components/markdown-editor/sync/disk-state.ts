import type { Node } from '@milkdown/kit/prose/model'

export interface Span {
  start: number
  end: number
}

/** One top-level block of a Markdown text, with the bytes it was read from. Blocks that draw nothing travel with the one before. */
export interface SourceGroup {
  /** Offsets in the body, the end exclusive. */
  start: number
  end: number
  /** Where the group's own block ends and what travels with it begins. */
  ownEnd: number
  /** The places of a list's items from the group's start on, with a line break counted as one character. */
  items: readonly Span[] | undefined
  /** What the group defines for references anywhere in the text, as it stands in `context`. */
  defs: string[]
  /** What the group's own first block reads as, or `undefined` when it could not be read. */
  parsed: Node[] | undefined
  /** The first of the document's blocks that the group stands for, -1 when it stands for none, and how many they are. */
  first: number
  size: number
  /** The group's place among the groups. */
  index: number
}

/** A top-level block of the document and the source it came from. */
export interface DiskBlock {
  node: Node
  group: SourceGroup | undefined
}

/** What a text without its front matter consists of. */
export interface BodyAnalysis {
  body: string
  /** The white space that the body begins with. */
  lead: string
  /** What references in the text resolve to: every link definition and the label of every footnote, parted by blank lines. */
  context: string
  groups: SourceGroup[]
  nodes: DiskBlock[]
}

/** One version of the file on disk. It is a value: a newer version is a new state. */
export interface DiskState extends BodyAnalysis {
  /** The whole file, byte for byte: `fm` and `body` together. */
  text: string
  /** What `files.read` or `files.write` answered for this text; only compared for equality. */
  version: string
  /** The front matter as written, with its fences, or nothing. */
  fm: string
}
