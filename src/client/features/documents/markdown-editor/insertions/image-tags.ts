import type { Nodes, Parent, Root, RootContent } from 'mdast'
import { lastingAddress } from '../../../../../shared/lasting-addresses.ts'

/** A picture that was written as an HTML tag. */
interface TagImage {
  alt: string
  src: string
  title: string
  /** In pixels. */
  width: number | undefined
}

const PICTURE_ATTRIBUTES = new Set(['alt', 'src', 'title', 'width'])
const TAG = /^<img((?:\s+[a-z][\w:-]*(?:\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'=<>`]+))?)*)\s*\/?>$/i
const ATTRIBUTE = /([a-z][\w:-]*)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'=<>`]+)))?/gi

/** Reads an HTML tag as a picture. Undefined if it contains anything that a picture can't store. */
export function imageOfTag(html: string): TagImage | undefined {
  const attributes = TAG.exec(html.trim())?.[1]
  if (attributes === undefined) return undefined
  const given = new Map<string, string>()
  for (const [, name, double, single, bare] of attributes.matchAll(ATTRIBUTE)) {
    const attribute = name.toLowerCase()
    if (!PICTURE_ATTRIBUTES.has(attribute) || given.has(attribute)) return undefined
    // As in browsers, an unquoted address that ends with a slash keeps it.
    given.set(attribute, decoded(double ?? single ?? bare ?? ''))
  }
  const src = given.get('src')
  const width = /^(\d+)(?:px)?$/i.exec(given.get('width')?.trim() ?? '0')?.[1]
  if (!src || width === undefined) return undefined
  return { alt: given.get('alt') ?? '', src, title: given.get('title') ?? '', width: Number(width) || undefined }
}

const REFERENCES: Readonly<Record<string, string>> = { amp: '&', apos: "'", gt: '>', lt: '<', nbsp: '\u00A0', quot: '"' }

function decoded(text: string): string {
  return text.replace(/&(?:#x([\da-f]{1,6})|#(\d{1,7})|([a-z]+));/gi, (whole, hex, decimal, name) => {
    if (name) return Object.hasOwn(REFERENCES, name) ? REFERENCES[name] : whole
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal)
    return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : whole
  })
}

/** A picture with a width as an HTML tag, because Markdown has no syntax for the width. */
export function tagOfImage({ alt, src, title, width }: TagImage): string {
  const quoted = (text: string) => text.replaceAll('&', '&amp;').replaceAll('"', '&quot;').replaceAll('<', '&lt;').replaceAll('\n', ' ')
  const attributes = [`src="${quoted(src)}"`, `alt="${quoted(alt)}"`]
  if (title) attributes.push(`title="${quoted(title)}"`)
  if (width) attributes.push(`width="${width}"`)
  return `<img ${attributes.join(' ')}>`
}

const HOLDS_WORDS = new Set(['paragraph', 'tableCell', 'heading', 'emphasis', 'strong', 'delete', 'link'])

/**
 * Turns every HTML tag that is only a picture into an image. One between blocks gets its own paragraph. Pictures that were copied from the
 * app with an address of that run are read from their files, and icons are left out.
 */
export function readImageTags(tree: Root): void {
  const visit = (parent: Parent): void => {
    parent.children = parent.children.flatMap((child): RootContent | [] => {
      const picture = child.type === 'html' ? imageOfTag(child.value) : undefined
      if (!picture) {
        if ('children' in child) visit(child)
        if (child.type !== 'image') return child
        const url = lastingAddress(child.url)
        return url === undefined ? [] : { ...child, url }
      }
      const { position } = child
      const { alt, src, title, width } = picture
      const url = lastingAddress(src)
      if (url === undefined) return []
      const image = { type: 'image', alt, title, url, ...(width && { width }), ...(position && { position }) } as const
      return HOLDS_WORDS.has(parent.type) ? image : { type: 'paragraph', children: [image], ...(position && { position }) }
    })
  }
  visit(tree as Nodes & Parent)
}
