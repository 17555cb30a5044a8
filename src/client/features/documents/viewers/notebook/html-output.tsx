import { createElement, useMemo, type ReactNode } from 'react'
import { ExternalLink } from '../../../../common/links/external-link.tsx'
import { isImageSourceAllowed, UNTRUSTED_FILE_IMAGE_KINDS } from '../../../../common/markdown/image-policy.ts'
import { Prose } from '../../../../common/markdown/prose.tsx'
import { svgAddress } from './read/outputs.ts'
import { DROPPED_TAGS } from './read/unseen-markup.ts'

const tags = (names: string): ReadonlySet<string> => new Set(names.split(' '))
const ALLOWED_TAGS = tags(
  'abbr article b bdi bdo blockquote br caption cite code col colgroup dd del details dfn div dl dt em figcaption figure h1 h2 h3 h4 h5 h6 hr i ins kbd li mark ol p pre q rp rt ruby s samp section small span strong sub summary sup table tbody tfoot thead time tr u ul var wbr',
)
const TABLE_TAGS = tags('table thead tbody tfoot tr colgroup')
const VOID_TAGS = tags('br col hr wbr')
const LINK_SCHEMES = tags('http: https: mailto:')
/** The browser's own parser nests no deeper than this. */
const MAX_DEPTH = 512

/** Cells hold mostly numbers, so they are aligned to the right. A wide table scrolls instead of breaking words. */
const TABLES =
  '[&_table]:wrap-normal [&_table]:tabular-nums [&_:is(td,th)]:border-b [&_:is(td,th)]:border-border [&_:is(td,th)]:px-2.5 [&_:is(td,th)]:py-1 [&_:is(td,th)]:text-right [&_th]:font-medium [&_thead_:is(td,th)]:text-muted-foreground [&_tbody_tr:last-child>*]:border-b-0 [&_caption]:text-muted-foreground'

/**
 * Shows the markup that a program put out, rebuilt from harmless elements of our own. The parsed document never enters the page, so nothing
 * in it runs or loads.
 */
export function NotebookHtml({ html }: { html: string }) {
  const content = useMemo(() => {
    const { body } = new DOMParser().parseFromString(html, 'text/html')
    return childrenOf(body, 0)
  }, [html])
  return (
    <Prose className={`overflow-x-auto ${TABLES} [&_pre]:font-mono [&_pre]:text-xs [&_pre]:leading-5`} headings="session" size="xs">
      {content}
    </Prose>
  )
}

const childrenOf = (parent: Node, depth: number): ReactNode[] =>
  Array.from(parent.childNodes, (child, index) => rebuildNode(child, index, depth + 1))

/** Rebuilds one node of an output's markup. Returns nothing for a node that isn't allowed in the page. */
function rebuildNode(node: Node, key: number, depth: number): ReactNode {
  if (node.nodeType === Node.TEXT_NODE) {
    const text = node.nodeValue ?? ''
    return !text.trim() && node.parentElement && TABLE_TAGS.has(node.parentElement.localName) ? null : text
  }
  if (!(node instanceof Element) || depth > MAX_DEPTH) return null
  const tag = node.localName
  if (DROPPED_TAGS.has(tag) || isHidden(node)) return null
  if (tag === 'img') return <OutputPicture alt={node.getAttribute('alt') ?? ''} key={key} src={node.getAttribute('src')?.trim() ?? ''} />
  // A drawing that is shown as an image can neither reach the page nor load anything.
  if (tag === 'svg') return <OutputPicture alt="" key={key} src={svgAddress(new XMLSerializer().serializeToString(node))} />
  if (tag === 'td' || tag === 'th') {
    const { colSpan, rowSpan } = node as HTMLTableCellElement
    return createElement(tag, { colSpan, key, rowSpan }, ...childrenOf(node, depth))
  }
  if (tag === 'a') {
    const href = linkAddress(node.getAttribute('href'))
    if (href === undefined) return childrenOf(node, depth)
    return (
      <ExternalLink addReferral={false} href={href} key={key}>
        {childrenOf(node, depth)}
      </ExternalLink>
    )
  }
  if (!ALLOWED_TAGS.has(tag)) return childrenOf(node, depth)
  return VOID_TAGS.has(tag) ? createElement(tag, { key }) : createElement(tag, { key }, ...childrenOf(node, depth))
}

/** Libraries hide elements that only their own styles would show, and put text beside them instead. */
const isHidden = (element: Element): boolean =>
  element.hasAttribute('hidden') || /(?:^|;)\s*display\s*:\s*none/i.test(element.getAttribute('style') ?? '')

function linkAddress(href: string | null): string | undefined {
  const address = URL.parse(href?.trim() ?? '')
  return address && LINK_SCHEMES.has(address.protocol) ? address.href : undefined
}

/** Shows a picture from the notebook itself on white: most are drawn for a white page, and many have no background of their own. */
export const OutputPicture = ({ alt, src }: { alt: string; src: string }) =>
  isImageSourceAllowed(src, UNTRUSTED_FILE_IMAGE_KINDS) ? (
    <img alt={alt} className="inline-block h-auto max-w-full rounded-xs bg-white dark:brightness-[0.88]" src={src} />
  ) : null
