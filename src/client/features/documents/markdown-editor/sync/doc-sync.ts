import type { Node } from '@milkdown/kit/prose/model'
import { splitFrontMatter } from '@tesselwick/shared/split-front-matter.ts'
import { keyOf, sameKeys } from './block-keys.ts'
import type { BodyAnalysis, DiskState, SourceGroup } from './disk-state.ts'
import { takeOverEscapes } from './escapes.ts'
import { type MergeResult, mergeInto, type TagMerge } from './merge.ts'
import { createReader, keepBlocks } from './source-groups.ts'
import { createSplicer } from './splice.ts'
import type { SyncEditor } from './sync-editor.ts'
import { lcsMatch } from './lcs.ts'

/**
 * Keeps an editor's document and its Markdown file in sync. The caller holds the `DiskState` that the document was last in sync with, and
 * passes it to every call. The sync itself only caches what it has read.
 *
 * Don't merge or save while the view is composing, because a letter would be doubled. The end of a composition is a change, so try again
 * then.
 */
export interface DocSync {
  /** Reads a file. Throws if it can't be parsed as Markdown. */
  loadDisk: (text: string, version: string) => DiskState
  analyzeBody: (body: string) => BodyAnalysis
  /** The document of a state. The editor must start with this exact object, so that unchanged blocks are recognized by identity. */
  documentOf: (disk: DiskState) => Node
  /** Like `loadDisk`, but only reads what differs from a known state. */
  patchDisk: (disk: DiskState, text: string, version: string) => DiskState
  /** Analyzes a body by reading only what differs from a known state. Undefined if the whole body has to be read. */
  patchBody: (disk: DiskState, body: string) => BodyAnalysis | undefined
  /** The state after saving a text that `splicedBody` made from `disk`. */
  diskAfterSave: (disk: DiskState, text: string, version: string) => DiskState
  /**
   * The body to save for the current document. It consists of the file's own bytes, except for the blocks that the person changed. Equals
   * `disk.body` if there is nothing to save.
   */
  splicedBody: (disk: DiskState) => string
  /** The body as it would be with another document. */
  bodyWith: (disk: DiskState, doc: Node) => string
  /** Removes backslashes without which the text still reads as the same blocks. */
  minimizeEscapes: (markdown: string, blocks: readonly Node[], context: string) => string
  /**
   * Applies another program's version to the document with the smallest possible edits, outside of the undo history. Throws if the text
   * can't be parsed, and then leaves the document unchanged.
   */
  merge: (disk: DiskState, text: string, version: string, tag: TagMerge) => MergeResult
  /**
   * Goes on with a document that was left when the file had the state `left`, and merges what the file has now, outside of the undo history.
   * Edits that were never saved aren't kept.
   */
  resume: (left: DiskState, text: string, version: string) => DiskState
  /** The first and last line of the file, from 1, that a selection comes from. Undefined for text that hasn't been saved. */
  sourceLines: (doc: Node, disk: DiskState, from: number, to: number, quote: string) => { first: number; last: number } | undefined
}

/** How many versions by other writers are remembered, so that undoing a change restores their exact text. */
const TEXTS_REMEMBERED = 8

/** `onFailure` is told once if a changed block could only be written without its formatting. */
export function createDocSync(editor: SyncEditor, onFailure: (cause: unknown) => void = () => {}): DocSync {
  const reader = createReader(editor)
  const textsOfOthers: DiskState[] = []
  const { minimized, splice } = createSplicer(editor, reader, textsOfOthers, onFailure)
  let last: { over: DiskState; analysis: BodyAnalysis } | undefined

  const stateOf = (analysis: BodyAnalysis, text: string, fm: string, version: string): DiskState => ({ ...analysis, text, fm, version })

  function loadDisk(text: string, version: string) {
    const { body, fm } = splitFrontMatter(text)
    return stateOf(reader.analyzeBody(body), text, fm, version)
  }

  function patchDisk(disk: DiskState, text: string, version: string) {
    const { body, fm } = splitFrontMatter(text)
    const analysis = reader.patchBody(disk, body) ?? reader.analyzeBody(body)
    if (analysis !== disk) keepBlocks(analysis, disk)
    return stateOf(analysis, text, fm, version)
  }

  /**
   * Updates the links and footnotes in the document after their definitions have changed, even where the person has edited the text around
   * them. Otherwise the change would look like another writer's edit of the same words. Returns the state that the document is now based
   * on.
   */
  function redefined(disk: DiskState, context: string, tag: TagMerge): DiskState {
    if (context === disk.context) return disk
    editor.flushTyping()
    const { children } = editor.view().state.doc
    const names = reader.changedNames(disk.context, context)
    const isEdited = !sameKeys(
      children,
      disk.nodes.map(({ node }) => node),
    )
    if (!names.size || !isEdited) return disk
    const mine = stateOf(splice(disk, children), disk.text, disk.fm, disk.version)
    mergeInto(editor, mine, reader.inContext(mine, names, context), tag)
    return reader.inContext(disk, names, context)
  }

  function merge(disk: DiskState, text: string, version: string, tag: TagMerge): MergeResult {
    const next = patchDisk(disk, text, version)
    const merged = mergeInto(editor, redefined(disk, next.context, tag), next, tag)
    takeOverEscapes(editor, next, tag)
    textsOfOthers.unshift(next)
    textsOfOthers.length = Math.min(textsOfOthers.length, TEXTS_REMEMBERED)
    return merged
  }

  return {
    loadDisk,
    patchDisk,
    analyzeBody: reader.analyzeBody,
    patchBody: reader.patchBody,
    documentOf(disk) {
      textsOfOthers.splice(0, textsOfOthers.length, disk)
      const nodes = disk.nodes.map((block) => block.node)
      return nodes[0].type.schema.topNodeType.create(null, nodes)
    },
    diskAfterSave(disk, text, version) {
      const { body, fm } = splitFrontMatter(text)
      return last?.over === disk && last.analysis.body === body ? stateOf(last.analysis, text, fm, version) : patchDisk(disk, text, version)
    },
    splicedBody(disk) {
      editor.flushTyping()
      last = { over: disk, analysis: splice(disk, editor.view().state.doc.children) }
      return last.analysis.body
    },
    bodyWith: (disk, doc) => splice(disk, doc.children).body,
    minimizeEscapes: minimized,
    merge,
    resume(left, text, version) {
      const { children } = editor.view().state.doc
      // The document may have what Markdown can't express, such as a blank at a line's end. That is no edit.
      const analysis = splice(left, children)
      if (analysis.body === left.body) return merge(stateOf(analysis, left.text, left.fm, left.version), text, version, () => {}).next
      const next = patchDisk(left, text, version)
      return mergeInto(editor, { ...next, nodes: children.map((node) => ({ node, group: undefined })) }, next, () => {}).next
    },
    sourceLines,
  }
}

const HINT_LENGTH = 24

/** The lines of the file, from 1, that a range of the document comes from. `quote` is the range's text, with line breaks between blocks. */
function sourceLines(doc: Node, disk: DiskState, from: number, to: number, quote: string) {
  const match = lcsMatch(
    doc.children.map(keyOf),
    disk.nodes.map((block) => keyOf(block.node)),
  )
  const blockAt = (position: number) => doc.resolve(Math.max(0, Math.min(position, doc.content.size))).index(0)
  const firstBlock = Math.min(blockAt(from), doc.childCount - 1)
  let lastBlock = Math.min(blockAt(Math.max(from, to - 1)), doc.childCount - 1)
  for (let start = startOf(doc, lastBlock); lastBlock > firstBlock && !doc.textBetween(start, Math.max(start, to), '\n', '\uFFFC').trim();)
    start = startOf(doc, --lastBlock)

  const groupOf = (block: number): SourceGroup | undefined => disk.nodes[match[block]]?.group
  const first = groupOf(firstBlock)
  const last = groupOf(lastBlock)
  if (!first || !last) return undefined

  const lines = quote
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
  const head = lines[0]?.slice(0, HINT_LENGTH) ?? ''
  const tail = lines.at(-1)?.slice(-HINT_LENGTH) ?? ''
  /** The places of the words in a block's source, and how many of them come before a position in the document. */
  const placesOf = (words: string, block: number, { end, start }: SourceGroup, position: number) => {
    const at = startOf(doc, block)
    const countTo = (until: number) => indexesOf(words, doc.textBetween(at, until, '\n', '\uFFFC')).length
    const places = indexesOf(words, disk.body.slice(start, end))
    // The source may also have the words where the document doesn't show them, such as in an address.
    return { before: countTo(at + doc.child(block).nodeSize) === places.length ? countTo(position) : undefined, places }
  }
  const heads = placesOf(head, firstBlock, first, from)
  const tails = placesOf(tail, lastBlock, last, to)
  const headAt = heads.places[heads.before ?? 0] ?? -1
  const tailAt = tails.places.at((tails.before ?? 0) - 1) ?? -1
  const lineOf = (place: number) => disk.text.slice(0, disk.fm.length + place).split(/\r\n?|\n/).length
  const firstLine = lineOf(first.start + Math.max(0, headAt))
  const lastLine = lineOf(tailAt < 0 ? last.end - 1 : last.start + tailAt)
  return { first: firstLine, last: Math.max(firstLine, lastLine) }
}

function indexesOf(words: string, text: string): number[] {
  const indexes: number[] = []
  for (let at = words ? text.indexOf(words) : -1; at >= 0; at = text.indexOf(words, at + words.length)) indexes.push(at)
  return indexes
}

function startOf(doc: Node, block: number) {
  let start = 0
  for (let i = 0; i < block; i++) start += doc.child(i).nodeSize
  return start
}
