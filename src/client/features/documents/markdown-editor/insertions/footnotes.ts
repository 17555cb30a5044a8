import { editorViewCtx } from '@milkdown/kit/core'
import type { Ctx } from '@milkdown/kit/ctx'
import { footnoteReferenceSchema } from '@milkdown/kit/preset/gfm'
import { Node } from '@milkdown/kit/prose/model'
import { Plugin, TextSelection } from '@milkdown/kit/prose/state'
import { ReplaceStep } from '@milkdown/kit/prose/transform'
import { $prose } from '@milkdown/kit/utils'

const NOTE = 'footnote_definition'
const REFERENCE = 'footnote_reference'

/** References can't be selected by a click or an arrow key, or the next letter would replace them. Copied ones have their note in `note`. */
const references = footnoteReferenceSchema.extendSchema((before) => (ctx) => {
  const schema = before(ctx)
  return {
    ...schema,
    selectable: false,
    attrs: { ...schema.attrs, note: { default: null } },
    parseDOM: [
      {
        tag: `sup[data-type="${REFERENCE}"]`,
        getAttrs: ({ dataset }: HTMLElement) => ({ label: dataset.label ?? '', note: dataset.note ?? null }),
      },
    ],
  }
})

/** A click on a reference puts the caret beside it. */
const caretBeside = $prose(
  () =>
    new Plugin({
      props: {
        handleClickOn(view, _pos, node, at, { clientX, target }, isDirect) {
          if (!isDirect || node.type.name !== REFERENCE || !(target instanceof Element)) return false
          const { left, width } = target.getBoundingClientRect()
          const { doc, tr } = view.state
          view.dispatch(tr.setSelection(TextSelection.create(doc, clientX < left + width / 2 ? at : at + 1)))
          return true
        },
      },
    }),
)

/** Gives copied references their notes, for other documents. */
export function takeNotesAlong(ctx: Ctx, copied: ParentNode): void {
  const found = copied.querySelectorAll<HTMLElement>(`sup[data-type="${REFERENCE}"]`)
  if (!found.length) return
  const notes = notesIn(ctx.get(editorViewCtx).state.doc)
  for (const reference of found) {
    const note = notes.find(({ node }) => node.attrs.label === reference.dataset.label)
    if (note) reference.dataset.note = JSON.stringify(note.node)
  }
}

/** Pasted references lead to their own notes. Those that the document doesn't have are added at its end, by another name if theirs is taken. */
const pastedNotes = $prose(
  () =>
    new Plugin({
      appendTransaction(transactions, _before, { doc, schema, tr }) {
        const isPasted = transactions.some(({ steps }) => steps.some((step) => step instanceof ReplaceStep && hasNote(step.slice.content)))
        if (!isPasted) return null
        const pasted: { at: number; reference: Node }[] = []
        doc.descendants((node, at) => {
          if (node.type.name === REFERENCE && node.attrs.note !== null) pasted.push({ at, reference: node })
        })
        for (const { at, reference } of pasted) {
          const note = readNote(schema, reference.attrs.note)
          const label = note ? labelFor(note) : reference.attrs.label
          tr.setNodeMarkup(at, null, { label, note: null }, reference.marks)
        }
        return tr

        /** The name of this note in the document, to which it may have to be added. */
        function labelFor(note: Node): string {
          const notes = notesIn(tr.doc)
          const named = (label: unknown) => notes.filter(({ node }) => node.attrs.label === label)
          const same = notes.filter(({ node }) => node.content.eq(note.content))
          const known = same.find(({ node }) => named(node.attrs.label).every((other) => other.node.content.eq(note.content)))
          if (known) return known.node.attrs.label
          const { label } = note.attrs
          const free = named(label).length ? freeLabel(label, new Set(notes.map(({ node }) => node.attrs.label))) : label
          // It was copied together with its reference.
          if (same.length) tr.setNodeAttribute(same[0].at, 'label', free)
          else tr.insert(tr.doc.content.size, note.type.create({ label: free }, note.content))
          return free
        }
      },
    }),
)

const hasNote = (content: Node['content']): boolean => {
  let has = false
  content.descendants(({ attrs, type }) => void (has ||= type.name === REFERENCE && attrs.note !== null))
  return has
}

function notesIn(doc: Node): { at: number; node: Node }[] {
  const notes: { at: number; node: Node }[] = []
  doc.descendants((node, at) => {
    if (node.type.name === NOTE) notes.push({ at, node })
    return !node.isTextblock
  })
  return notes
}

/** Undefined if another program wrote something else there. */
function readNote(schema: Node['type']['schema'], written: string): Node | undefined {
  try {
    const note = Node.fromJSON(schema, JSON.parse(written))
    note.check()
    return note.type.name === NOTE ? note : undefined
  } catch {
    return undefined
  }
}

function freeLabel(label: string, taken: ReadonlySet<string>): string {
  const isNumber = /^\d+$/.test(label)
  for (let number = isNumber ? 1 : 2; ; number++) {
    const free = isNumber ? `${number}` : `${label}-${number}`
    if (!taken.has(free)) return free
  }
}

export const footnotes = [references, caretBeside, pastedNotes].flat()
