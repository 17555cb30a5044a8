import type { Node, Schema } from '@milkdown/kit/prose/model'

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

/** The name for something pasted from the clipboard, which has none. */
export function pastedName(mimeType: string, now = new Date()): string {
  const parts = [now.getFullYear(), now.getMonth() + 1, now.getDate(), now.getHours(), now.getMinutes(), now.getSeconds()]
  const stamp = parts.map((part) => String(part).padStart(2, '0')).join('')
  const isImage = /^image\/|^$/.test(mimeType)
  const kind = mimeType.replace(/^image\//, '').replace(/^.*\/(?:x-|vnd\.)?/, '')
  const extension = { jpeg: 'jpg', 'svg+xml': 'svg', plain: 'txt', 'octet-stream': 'bin' }[kind] ?? (kind || 'png')
  return `Pasted ${isImage ? 'image' : 'file'} ${stamp}.${extension}`
}
