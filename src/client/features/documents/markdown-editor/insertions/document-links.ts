import type { Mark, Node } from '@milkdown/kit/prose/model'
import { isWindowsPath } from '@tesselwick/shared/expand-home-path.ts'
import { fileUrlOf, hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { relativeHostPath } from '../../../../../shared/host-path.ts'
import { getFileType } from '../../../../common/file-visuals/file-kinds.ts'
import { withScheme } from '../../../../common/links/site-from-words.ts'
import { openTargetOfHref } from '../../../../common/links/targets/open-target.ts'

/** A link in the text, even if its words have several styles. */
export interface LinkRange {
  from: number
  to: number
  /** As written in the text. */
  href: string
  mark: Mark
}

const linkOf = (node: Node) => node.marks.find(({ type }) => type.name === 'link')

/** All links in a document or a block, by their positions in its content. */
export function linkRanges(doc: Node): LinkRange[] {
  const ranges: LinkRange[] = []
  doc.descendants((node, from) => {
    const mark = node.isText ? linkOf(node) : undefined
    if (!mark) return
    const to = from + node.nodeSize
    const last = ranges.at(-1)
    if (last?.to === from && last.mark.eq(mark)) last.to = to
    else ranges.push({ from, to, href: String(mark.attrs.href), mark })
  })
  return ranges
}

/**
 * The paths that an address in a document may mean, the likeliest first. One that begins with a slash counts from whatever its writer took
 * for the root: the disk's, or a folder above the document.
 */
export function placesOfHref(href: string, folder: string): string[] {
  const target = openTargetOfHref(href, folder)
  if (target?.kind !== 'path') return []
  if (!/^\/(?!\/)/.test(href)) return [target.path]
  const rooted = hostPathOfFileUrl(`file://${href}`) ?? target.path
  const separator = folder.includes('\\') ? '\\' : '/'
  const names = folder.replace(/[/\\]$/, '').split(separator)
  const above = names.map((_, index) => names.slice(0, names.length - index).join(separator)).filter(Boolean)
  return [...new Set([target.path, ...above.map((place) => place + rooted.replaceAll('/', separator))])]
}

/** The address of a file in a document. It is relative if the file is in the document's folder, or else the full path. */
export function hrefOfPath(hostPath: string, folder: string): string {
  const below = relativeHostPath(folder, hostPath)
  const names = (below ?? hostPath).split(isWindowsPath(hostPath) ? /[/\\]/ : '/').map(encodeURIComponent)
  return below !== undefined || hostPath.startsWith('/') ? names.join('/') : fileUrlOf(hostPath)
}

/** The address of a site or a mailbox that was written without its scheme. “plan.md” could be a site, but names a file. */
export function siteOrMail(words: string): string | undefined {
  if (/^[^\s@/\\:]+@[^\s@/\\:]+\.[^\s@/\\:]+$/.test(words)) return `mailto:${words}`
  const address = /^www\.|\//i.test(words) || getFileType({ filename: words }) === 'unknown' ? withScheme(words) : undefined
  return address && URL.canParse(address) ? address : undefined
}
