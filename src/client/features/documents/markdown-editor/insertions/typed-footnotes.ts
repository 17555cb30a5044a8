import { footnoteDefinitionSchema, footnoteReferenceSchema } from '@milkdown/kit/preset/gfm'
import { InputRule } from '@milkdown/kit/prose/inputrules'
import type { Node } from '@milkdown/kit/prose/model'
import { TextSelection } from '@milkdown/kit/prose/state'
import { $inputRule } from '@milkdown/kit/utils'
import { isCode } from './typed-links.ts'

// As in any Markdown text, `[^1]` refers to a footnote if there is one of that name, and is plain text otherwise.

const isSameLabel = (one: string, other: string) => one.toLowerCase() === other.toLowerCase()

const typedReference = $inputRule(
  (ctx) =>
    new InputRule(/\[\^([^\s[\]]+)\]$/, ({ doc, tr }, [, label], from, to) => {
      const notes = footnoteDefinitionSchema.type(ctx)
      let isNote = false
      doc.descendants(({ attrs, type }) => void (isNote ||= type === notes && isSameLabel(attrs.label, label)))
      return isNote && !isCode(doc, from, to) ? tr.replaceWith(from, to, footnoteReferenceSchema.type(ctx).create({ label })) : null
    }),
)

/** Turns a paragraph that begins with `[^1]: ` into that footnote, and the text that waited for it into references. */
const typedNote = $inputRule(
  (ctx) =>
    new InputRule(/^(?:\[\^([^\s[\]]+)\]|\uFFFC):\s$/, ({ doc, tr }, [, typed], from, to) => {
      const [notes, references] = [footnoteDefinitionSchema.type(ctx), footnoteReferenceSchema.type(ctx)]
      const $from = doc.resolve(from)
      const { parent } = $from
      const label: unknown = typed ?? (parent.firstChild?.type === references && parent.firstChild.attrs.label)
      // Return leads to a further paragraph of the same footnote, where the next one can begin.
      const isInNote = $from.depth === 2 && $from.node(1).type === notes && $from.index(1) > 0
      if (typeof label !== 'string' || parent.type.name !== 'paragraph' || !(isInNote || $from.depth === 1)) return null
      const note = notes.create({ label }, parent.copy(parent.content.cut(doc.resolve(to).parentOffset)))
      const [before, after] = [$from.before(), $from.after()]
      if (isInNote) tr.delete(before, after).insert(tr.mapping.map($from.after(1)), note)
      else tr.replaceWith(before, after, note)
      const start = isInNote ? tr.mapping.map($from.after(1), -1) : before
      tr.setSelection(TextSelection.create(tr.doc, start + 2))
      for (const { from: at, to: end } of waitingFor(label, tr.doc).toReversed()) tr.replaceWith(at, end, references.create({ label }))
      return tr
    }),
)

function waitingFor(label: string, doc: Node): { from: number; to: number }[] {
  const found: { from: number; to: number }[] = []
  doc.descendants(({ marks, text }, at, parent) => {
    if (!text || parent?.type.spec.code || marks.some(({ type }) => type.spec.code)) return
    for (const { 0: whole, 1: name, index } of text.matchAll(/\[\^([^\s[\]]+)\]/g))
      if (isSameLabel(name, label)) found.push({ from: at + index, to: at + index + whole.length })
  })
  return found
}

export const typedFootnotes = [typedReference, typedNote]
