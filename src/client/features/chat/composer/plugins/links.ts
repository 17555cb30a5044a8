import type { Node } from '@milkdown/kit/prose/model'
import { Plugin, PluginKey, type EditorState, type Transaction } from '@milkdown/kit/prose/state'
import { Decoration, type DecorationSet } from '@milkdown/kit/prose/view'
import { isWebPage, markdownLinkText, splitLinks } from '@tesselwick/shared/prompt-text/links.ts'
import { getSiteIconUrl } from '../../../../../shared/app-files.ts'
import { isIconlessThisSession, markIconlessThisSession } from '../../../../common/links/iconless-sites.ts'
import { linkOfNode, promptSchema } from '../prompt-document/schema.ts'
import { isComposed, isComposing } from '../../../../kit/tools/composition.ts'
import { followLineMarks, lineMarks, markLines } from '../../../../kit/tools/line-marks.ts'

/** A link in the document. A `labeled` one is words that link somewhere, any other is a written-out address. */
export type PromptLink = { from: number; to: number; href: string; labeled: boolean }
type LinksState = {
  /** The caret, when the person has just typed there. */
  typingAt?: number
  marks: DecorationSet
  /** Set while an input method is composing, when decorations may only move. */
  isHeld?: boolean
}

const URL_ONLY = /^(?:https?:\/\/|www\.)[^\s<>"]+$/i

const promptLinksKey = new PluginKey<LinksState>('prompt-links')

/** Draws links with the icons of their sites. */
export const promptLinksPlugin = new Plugin<LinksState>({
  key: promptLinksKey,
  state: {
    init: (_, { doc }) => ({ marks: lineMarks(doc, marksWhile(undefined)) }),
    apply(transaction, before, _, { doc, selection }) {
      const typingAt = isTyping(transaction) && selection.empty ? selection.head : undefined
      let marks = followLineMarks(before.marks, transaction, marksWhile(typingAt))
      const isHeld = isComposing(transaction) || (before.isHeld && !isComposed(transaction))
      // The address that was being typed is a link once the caret has left it.
      const left = before.typingAt === undefined ? undefined : transaction.mapping.map(before.typingAt)
      if (left !== undefined && left !== typingAt && !isHeld) marks = markLines(marks, doc, left, left, marksWhile(typingAt))
      return { typingAt, marks, isHeld }
    },
  },
  props: { decorations: (state) => promptLinksKey.getState(state)?.marks },
})

/** The link at the caret, unless it is an address that is still being typed. */
export function linkAtCaret(state: EditorState): PromptLink | undefined {
  const { $head, empty, head } = state.selection
  if (!empty) return undefined
  const { typingAt } = promptLinksKey.getState(state) ?? {}
  return linksOfLine($head.parent, $head.start()).find((link) => link.from <= head && head <= link.to && isDrawn(link, typingAt))
}

/** All links of a document, in order. */
export function linksIn(doc: Node): PromptLink[] {
  const links: PromptLink[] = []
  doc.forEach((line, offset) => void links.push(...linksOfLine(line, offset + 1)))
  return links
}

const linksOfLine = (line: Node, start: number): PromptLink[] =>
  linksOf(line).map((link) => ({ ...link, from: link.from + start, to: link.to + start }))

const found = new WeakMap<Node, PromptLink[]>()
/** The links of one line, by their offsets in it. Cached per line. */
function linksOf(paragraph: Node): PromptLink[] {
  const known = found.get(paragraph)
  if (known) return known
  const links: PromptLink[] = []
  let line = ''
  paragraph.forEach((child, from) => {
    const href = linkOfNode(child)
    const last = links.at(-1)
    const to = from + child.nodeSize
    if (href !== undefined && last?.to === from && last.href === href) last.to = to
    else if (href !== undefined) links.push({ from, to, href, labeled: true })
    line += href === undefined && child.isText ? child.text : ' '.repeat(child.nodeSize)
  })
  let offset = 0
  for (const segment of splitLinks(line)) {
    const { length } = segment.kind === 'text' ? segment.text : segment.written
    if (segment.kind === 'link' && isWebPage(segment.href)) {
      links.push({ from: offset, to: offset + length, href: segment.href, labeled: false })
    }
    offset += length
  }
  links.sort((a, b) => a.from - b.from)
  found.set(paragraph, links)
  return links
}

const marksWhile = (typingAt: number | undefined) => (line: Node, start: number) =>
  linksOfLine(line, start).flatMap((link) =>
    isDrawn(link, typingAt)
      ? [
          Decoration.widget(link.from, () => siteIcon(link.href), {
            key: `site-icon-${hostOf(link.href)}`,
            side: -1,
            ignoreSelection: true,
          }),
          Decoration.inline(link.from, link.to, { class: 'prompt-link' }),
        ]
      : [],
  )

/** Links are always web addresses, so the host follows the slashes. */
const hostOf = (href: string) => /^[^/]*\/\/([^/?#]*)/.exec(href)?.[1] ?? href

/** An address isn't shown as a link while the person types at its end. Otherwise every letter would request another site's icon. */
const isDrawn = ({ labeled, to }: PromptLink, typingAt: number | undefined) => labeled || to !== typingAt

const isTyping = (transaction: Transaction) =>
  transaction.docChanged && ['uiEvent', 'addToHistory', 'history$'].every((meta) => transaction.getMeta(meta) === undefined)

/** The icon before a link. It takes no space until it has loaded, or if the site has none. */
function siteIcon(href: string): HTMLElement {
  const host = URL.parse(href)?.hostname ?? href
  const theme = document.documentElement.classList.contains('dark') ? 'dark' : 'light'
  const image = document.createElement('img')
  image.className = 'prompt-site-icon'
  image.alt = ''
  image.draggable = false
  image.hidden = true
  if (isIconlessThisSession(host)) return image
  image.addEventListener('load', () => (image.hidden = false))
  image.addEventListener('error', () => markIconlessThisSession(host))
  image.src = getSiteIconUrl(host, theme)
  return image
}

/** Links the selected text to an address that is pasted over it. Returns undefined if the paste isn't an address. */
export function linkSelectionToPasted({ doc, selection, tr }: EditorState, pasted: string): Transaction | undefined {
  const address = pasted.trim()
  const { $from, $to, empty, from, to } = selection
  if (empty || !URL_ONLY.test(address) || !$from.sameParent($to)) return undefined
  let hasChip = false
  doc.nodesBetween(from, to, (node) => void (hasChip ||= node.isInline && !node.isText))
  const href = /^www\./i.test(address) ? `https://${address}` : address
  if (hasChip || !isWebPage(href)) return undefined
  return tr.removeMark(from, to, promptSchema.marks.link).addMark(from, to, promptSchema.mark('link', { href }))
}

/** The clipboard's plain text, with the links of its HTML version written into it. */
export function withCopiedLinks(text: string, html: string): string {
  if (!/<a\s/i.test(html)) return text
  const copied = new DOMParser().parseFromString(html, 'text/html')
  let written = ''
  let done = 0
  for (const { from, href, isToldAfter, to } of placeAnchors(text, copied.body)) {
    written += text.slice(done, from) + markdownLinkText(text.slice(from, to), href)
    done = isToldAfter ? to + toldAfter(href).length : to
  }
  return written + text.slice(done)
}

type Anchor = { from: number; to: number; href: string; isToldAfter: boolean }

/** How the app's own copies write the address of a link into plain text. */
const toldAfter = (href: string) => ` (${href})`

/**
 * Walks through the HTML's words and the plain text together, so that a link's label is found in its own place and not where the same
 * letters appear earlier.
 */
function placeAnchors(text: string, body: HTMLElement): Anchor[] {
  const places: Anchor[] = []
  let at = 0
  /** Finds the next words of the page in the plain text. Only blanks and list markers may come before them. */
  const pass = (words: string, isLink: boolean): { from: number; to: number } | undefined => {
    const parts = words.trim().split(/\s+/)
    if (parts[0] === '') return undefined
    const pattern = parts.map((part) => RegExp.escape(part)).join(String.raw`\s+`)
    const next = new RegExp(String.raw`([^\p{L}]*?)(${pattern})`, 'uy')
    next.lastIndex = at
    let match = next.exec(text)
    if (!match && isLink) {
      // The two versions differ before the link, so accept the label only as whole words.
      const later = new RegExp(String.raw`((?<![\p{L}\p{N}]))(${pattern})(?![\p{L}\p{N}])`, 'gu')
      later.lastIndex = at
      match = later.exec(text)
    }
    if (!match) return undefined
    at = match.index + match[0].length
    return { from: at - match[2].length, to: at }
  }
  const walk = (node: globalThis.Node) => {
    if (node instanceof HTMLAnchorElement && node.hasAttribute('href')) {
      const href = node.getAttribute('href')!.trim()
      const label = node.textContent.replace(/\s+/g, ' ').trim()
      const place = pass(label, true)
      const isToldAfter = text.startsWith(toldAfter(href), at)
      if (isToldAfter) at += toldAfter(href).length
      if (place && label !== href && URL_ONLY.test(href) && isWebPage(href)) places.push({ ...place, href, isToldAfter })
    } else if (node.nodeType === globalThis.Node.TEXT_NODE) pass(node.textContent ?? '', false)
    else if (!(node instanceof HTMLElement && node.matches('script, style, title, template'))) node.childNodes.forEach(walk)
  }
  walk(body)
  return places
}
