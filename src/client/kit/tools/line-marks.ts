import type { Node } from '@milkdown/kit/prose/model'
import type { Transaction } from '@milkdown/kit/prose/state'
import { ReplaceStep } from '@milkdown/kit/prose/transform'
import { DecorationSet, type Decoration } from '@milkdown/kit/prose/view'
import { isComposing, isComposed } from './composition.ts'

/** Returns the decorations of a line, given where its content starts. */
type MarksOf = (line: Node, start: number) => Decoration[]

export function lineMarks(doc: Node, marksOf: MarksOf): DecorationSet {
  const marks: Decoration[] = []
  doc.forEach((line, offset) => void marks.push(...marksOf(line, offset + 1)))
  return marks.length ? DecorationSet.create(doc, marks) : DecorationSet.empty
}

/** Updates the decorations after a transaction. Typing only recomputes the line that it is in, however long the message is. */
export function followLineMarks(marks: DecorationSet, transaction: Transaction, marksOf: MarksOf): DecorationSet {
  const { doc, docChanged, mapping, steps } = transaction
  if (isComposed(transaction)) return lineMarks(doc, marksOf)
  if (!docChanged) return marks
  if (isComposing(transaction)) return marks.map(mapping, doc)
  if (steps.length > 1 || !(steps[0] instanceof ReplaceStep)) return lineMarks(doc, marksOf)
  let next = marks.map(mapping, doc)
  mapping.maps[0].forEach((_from, _to, from, to) => (next = markLines(next, doc, from, to, marksOf)))
  return next
}

/** Recomputes the decorations of the lines that a range touches. */
export function markLines(marks: DecorationSet, doc: Node, from: number, to: number, marksOf: MarksOf): DecorationSet {
  const [$from, $to] = [doc.resolve(from), doc.resolve(to)]
  const [start, end] = [$from.depth ? $from.before(1) : from, $to.depth ? $to.after(1) : to]
  const fresh: Decoration[] = []
  doc.nodesBetween(start, end, (line, offset) => {
    fresh.push(...marksOf(line, offset + 1))
    return false
  })
  // `find` also returns decorations of neighbouring lines that touch the range.
  const old = marks.find(start, end).filter((mark) => mark.from < end && mark.to > start)
  // Replace only those that differ, because removing and adding all of them takes quadratic time.
  const [known, wanted] = [new Set(old.map(nameOf)), new Set(fresh.map(nameOf))]
  const gone = old.filter((mark) => !wanted.has(nameOf(mark)))
  const added = fresh.filter((mark) => !known.has(nameOf(mark)))
  return marks.remove(gone).add(doc, added)
}

/** Keys tell apart a plugin's decorations at the same place. */
const nameOf = ({ from, spec, to }: Decoration) => `${from} ${to} ${spec.key}`
