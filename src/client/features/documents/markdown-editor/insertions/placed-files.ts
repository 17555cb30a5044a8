import { Fragment, Slice, type Node, type Schema } from '@milkdown/kit/prose/model'
import { TextSelection, type Transaction } from '@milkdown/kit/prose/state'
import { isList } from '../blocks/block-kinds.ts'
import { besideItem } from '../blocks/list-items.ts'

/** A file that was put beside the document, as the document links to it. */
export interface PlacedFile {
  image: boolean
  name: string
  /** The file's address relative to the document's folder. */
  src: string
}

/** Creates pictures and links for the files, with a space between a link and its neighbours. */
export function nodesFor(schema: Schema, placed: readonly PlacedFile[]): Node[] {
  const { image: picture } = schema.nodes
  const { link } = schema.marks
  return placed.flatMap(({ image, name, src }, index) => {
    const isPicture = image && picture !== undefined
    const wasLink = index > 0 && !(placed[index - 1].image && picture !== undefined)
    const node = isPicture ? picture.create({ src, alt: '', title: '' }) : schema.text(name, link ? [link.create({ href: src })] : [])
    return index > 0 && (!isPicture || wasLink) ? [schema.text(' '), node] : [node]
  })
}

/** Replaces a range with pictures, links or words. Between two blocks they get a paragraph of their own. */
export function putInline(tr: Transaction, { from, to }: { from: number; to: number }, nodes: readonly Node[]): Transaction {
  const start = tr.doc.resolve(from)
  if (from < to || start.parent.inlineContent) {
    tr.setSelection(TextSelection.between(start, tr.doc.resolve(to)))
    return tr.replaceSelection(new Slice(Fragment.from(nodes), 0, 0))
  }
  const { list_item, paragraph } = tr.doc.type.schema.nodes
  const line = paragraph.create(null, nodes)
  let place = start
  const fits = () => isList(place.parent) || place.parent.canReplaceWith(place.index(), place.index(), paragraph)
  // Between the rows of a table, for example, there is no room for a paragraph, so it goes below the table.
  while (place.depth && !fits()) place = tr.doc.resolve(place.after())
  const isItem = isList(place.parent)
  const beside = place.nodeBefore ?? place.nodeAfter
  tr.insert(place.pos, isItem ? list_item.create(beside && besideItem(beside), line) : line)
  return tr.setSelection(TextSelection.create(tr.doc, place.pos + (isItem ? 2 : 1) + line.content.size))
}

/** The name for something pasted from the clipboard, which has none. */
export function pastedName(mimeType: string, now = new Date()): string {
  const parts = [now.getFullYear(), now.getMonth() + 1, now.getDate(), now.getHours(), now.getMinutes(), now.getSeconds()]
  const stamp = parts.map((part) => String(part).padStart(2, '0')).join('')
  const isImage = /^image\/|^$/.test(mimeType)
  const kind = mimeType.replace(/^image\//, '').replace(/^.*\/(?:x-|vnd\.)?/, '')
  const extension = { jpeg: 'jpg', 'svg+xml': 'svg', plain: 'txt', 'octet-stream': 'bin' }[kind] ?? (kind || 'png')
  return `Pasted ${isImage ? 'image' : 'file'} ${stamp}.${extension}`
}
