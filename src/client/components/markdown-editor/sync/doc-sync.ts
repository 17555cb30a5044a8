import type { Node } from '@milkdown/kit/prose/model'
import { splitFrontMatter } from '@tesselwick/shared/split-front-matter.ts'
import { keyOf, sameKeys } from './block-keys.ts'
import type { BodyAnalysis, DiskState, SourceGroup } from './disk-state.ts'
import { type MergeResult, mergeInto, type TagMerge } from './merge.ts'
import { createReader } from './source-groups.ts'
import { createSplicer, type SpliceRecord } from './splice.ts'
import type { SyncEditor } from './sync-editor.ts'
import { lcsMatch } from './lcs.ts'

/**
 * Keeps an editor's document and its Markdown file in step. The caller holds the `DiskState` that the document was last in step
 * with and hands it to every call; the sync itself only remembers what it has read.
 *
 * Neither merge nor save while the view is composing: a letter would be doubled. A composition's end is a change, so come back then.
 */
export interface DocSync {
  /** Reads a file. Throws when it cannot be read as Markdown. */
  loadDisk: (text: string, version: string) => DiskState
  analyzeBody: (body: string) => BodyAnalysis
  /** The document that a state stands for. The editor must start with this one, so that unchanged blocks are known by identity. */
  documentOf: (disk: DiskState) => Node
  /** Like `loadDisk`, reading only what differs from a state. */
  patchDisk: (disk: DiskState, text: string, version: string) => DiskState
  /** The analysis of a body that differs from a state's in places, or nothing when it has to be read as a whole. */
  patchBody: (disk: DiskState, body: string) => BodyAnalysis | undefined
  /** The state after a text made by `splicedBody` over `disk` was written. */
  diskAfterSave: (disk: DiskState, text: string, version: string) => DiskState
  /**
   * The body to save for the document as it is now: the file's own bytes but for the blocks that the person changed.
   * It equals `disk.body` when there is nothing to save.
   */
  splicedBody: (disk: DiskState) => string
  lastSplice: () => SpliceRecord
  /** Drops the backslashes that a text does not need to be read as the same blocks. */
  minimizeEscapes: (markdown: string, blocks: readonly Node[], context: string) => string
  /**
   * Brings another program's version into the document as the smallest edits, outside the undo history.
   * Throws when the text cannot be read; the document is then as it was.
   */
  merge: (disk: DiskState, text: string, version: string, tag: TagMerge) => MergeResult
  /** The first and last line of the file, from 1, that a selection comes from; nothing for what was typed and not saved. */
  sourceLines: (doc: Node, disk: DiskState, from: number, to: number, quote: string) => { first: number; last: number } | undefined
}

/** How many texts of others are remembered, so that an undo gives back what stood in them to the letter. */
const TEXTS_REMEMBERED = 8

export function createDocSync(editor: SyncEditor): DocSync {
  const reader = createReader(editor)
  const textsOfOthers: DiskState[] = []
  const { minimized, splice } = createSplicer(editor, reader, textsOfOthers)
  let last: { over: DiskState; analysis: BodyAnalysis; record: SpliceRecord } | undefined

  const stateOf = (analysis: BodyAnalysis, text: string, fm: string, version: string): DiskState => ({ ...analysis, text, fm, version })

  function loadDisk(text: string, version: string) {
    const { body, fm } = splitFrontMatter(text)
    return stateOf(reader.analyzeBody(body), text, fm, version)
  }

  function patchDisk(disk: DiskState, text: string, version: string) {
    const { body, fm } = splitFrontMatter(text)
    return stateOf(reader.patchBody(disk, body) ?? reader.analyzeBody(body), text, fm, version)
  }

  /**
   * Has the links and notes in the document follow a change of their definitions, also where the person has typed around them: else
   * the change would look like another writer's version of the same words. Answers the state that the document then comes from.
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
    const mine = stateOf(splice(disk, children).analysis, disk.text, disk.fm, disk.version)
    mergeInto(editor, mine, reader.inContext(mine, names, context), tag)
    return reader.inContext(disk, names, context)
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
      last = { over: disk, ...splice(disk, editor.view().state.doc.children) }
      return last.analysis.body
    },
    lastSplice: () => last?.record ?? { note: '', preserved: 0, serialized: 0 },
    minimizeEscapes: minimized,
    merge(disk, text, version, tag) {
      const next = patchDisk(disk, text, version)
      const merged = mergeInto(editor, redefined(disk, next.context, tag), next, tag)
      textsOfOthers.unshift(next)
      textsOfOthers.length = Math.min(textsOfOthers.length, TEXTS_REMEMBERED)
      return merged
    },
    sourceLines,
  }
}

const HINT_LENGTH = 24

/** The lines of the file, from 1, that a stretch of the document comes from. `quote` is its text, blocks parted by line breaks. */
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
  const headAt = head ? disk.body.slice(first.start, first.end).indexOf(head) : -1
  const tailAt = tail ? disk.body.slice(last.start, last.end).lastIndexOf(tail) : -1
  const lineOf = (place: number) => disk.text.slice(0, disk.fm.length + place).split(/\r\n?|\n/).length
  const firstLine = lineOf(first.start + Math.max(0, headAt))
  const lastLine = lineOf(tailAt < 0 ? last.end - 1 : last.start + tailAt)
  return { first: firstLine, last: Math.max(firstLine, lastLine) }
}

function startOf(doc: Node, block: number) {
  let start = 0
  for (let i = 0; i < block; i++) start += doc.child(i).nodeSize
  return start
}
