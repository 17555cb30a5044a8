import type { Node } from '@milkdown/kit/prose/model'
import { keyOf } from './block-keys.ts'
import type { DiskState, SourceGroup } from './disk-state.ts'
import { lcsMatch } from './lcs.ts'

const HINT_LENGTH = 24

/** The lines of the file, from 1, that a stretch of the document comes from. `quote` is its text, blocks parted by line breaks. */
export function sourceLines(doc: Node, disk: DiskState, from: number, to: number, quote: string) {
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
