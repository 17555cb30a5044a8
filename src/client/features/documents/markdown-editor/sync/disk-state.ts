import type { Node } from '@milkdown/kit/prose/model'

export interface Span {
  start: number
  end: number
}

/** A top-level block of a Markdown text, with its source. Blocks that render nothing belong to the group of the block before them. */
export interface SourceGroup {
  /** Offsets in the body, the end exclusive. */
  start: number
  end: number
  /** The end of the group's own block, before the blocks that render nothing. */
  ownEnd: number
  /** The ranges of a list's items, relative to the group's start. A line break counts as one character. */
  items: readonly Span[] | undefined
  /** The definitions in the group that references anywhere in the text can use, as written in `context`. */
  defs: string[]
  /** The parsed first block of the group. Undefined if it couldn't be parsed. */
  parsed: Node[] | undefined
  /** The index of the group's first block in the document, or -1 if it has none. `size` is the number of its blocks. */
  first: number
  size: number
  /** The group's index in the list of groups. */
  index: number
}

/** A top-level block of the document and the source it came from. */
export interface DiskBlock {
  node: Node
  group: SourceGroup | undefined
}

/** The analysis of a text without its front matter. */
export interface BodyAnalysis {
  body: string
  /** The white space at the start of the body. */
  lead: string
  /** Everything that references in the text can use: all link definitions and the labels of all footnotes, separated by blank lines. */
  context: string
  groups: SourceGroup[]
  nodes: DiskBlock[]
}

/** One version of the file on disk. It is immutable, and a newer version gets a new object. */
export interface DiskState extends BodyAnalysis {
  /** The whole file, byte for byte: `fm` and `body` together. */
  text: string
  /** The version that `files.read` or `files.write` returned for this text. Only compare it for equality. */
  version: string
  /** The front matter as written, with its fences, or "". */
  fm: string
}
