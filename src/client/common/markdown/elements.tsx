import type { Element } from 'hast'
import type { Components } from 'hast-util-to-jsx-runtime'
import type { ComponentProps } from 'react'
import { chatFilePathFromHref, isChatFileHref } from '@tesselwick/shared/chat-file-hrefs.ts'
import { listIndent } from '@tesselwick/shared/markdown/item-numbers.ts'
import { late } from '../../kit/ui/late.tsx'
import { InlineLink } from '../links/inline-link.tsx'
import { IsInLinkContext } from './contexts.ts'
import { MarkdownPre } from './fence.tsx'
import { ChatFileLink } from './file-link.tsx'
import { useHashLinkScroll } from '../../kit/tools/hash-links.ts'
import { MarkdownImage } from './images.tsx'
import { frontMatterIds } from './pipeline/front-matter-panel.ts'
import { numbersIn } from './pipeline/list-numbers.ts'
import { textOfNode } from './pipeline/text-of.ts'
import { MarkdownTable } from './table/markdown-table.tsx'

const FrontMatter = late(async () => (await import('./front-matter.tsx')).FrontMatter)

type With<Tag extends 'a' | 'details' | 'img' | 'input' | 'ol' | 'p'> = ComponentProps<Tag> & { node?: Element }

/** The app's own elements, which replace the plain ones. */
export const MARKDOWN_ELEMENTS: Components = {
  a: MarkdownLink,
  details: MarkdownDetails,
  img: (props: With<'img'>) => <MarkdownImage {...attributesOf(props)} />,
  // A task's checkbox, which is read-only.
  input: (props: With<'input'>) => (
    <input {...attributesOf(props)} aria-label={props.checked ? 'Done' : 'Not done'} checked={Boolean(props.checked)} readOnly />
  ),
  ol: MarkdownList,
  p: MarkdownParagraph,
  pre: MarkdownPre,
  table: ({ children }) => <MarkdownTable>{children}</MarkdownTable>,
}

/** The attributes of an element, without the syntax node that it was made from. */
function attributesOf<Props extends { node?: Element }>(props: Props): Omit<Props, 'node'> {
  const attributes = { ...props }
  delete attributes.node
  return attributes
}

function MarkdownLink(given: With<'a'>) {
  const { children: label, href = '', ...props } = attributesOf(given)
  const hasPicture = given.node?.children.some((child) => child.type === 'element' && child.tagName === 'img')
  const children = hasPicture ? <IsInLinkContext value>{label}</IsInLinkContext> : label
  if (!href) return <span>{children}</span>
  if (href.startsWith('#'))
    return (
      <HashLink {...props} href={href}>
        {children}
      </HashLink>
    )
  if (isChatFileHref(href)) return <ChatFileLink path={chatFilePathFromHref(href)}>{children}</ChatFileLink>
  return (
    <InlineLink {...props} href={href}>
      {children}
    </InlineLink>
  )
}

function HashLink({ children, ...props }: ComponentProps<'a'>) {
  const onClick = useHashLinkScroll()
  return (
    <a {...props} onClick={onClick}>
      {children}
    </a>
  )
}

function MarkdownDetails({ children, node, ...props }: With<'details'>) {
  if (node && frontMatterIds.has(String(node.properties.id))) return <FrontMatter text={textOfNode(node)} />
  const hasSummary = node?.children.some((child) => child.type === 'element' && child.tagName === 'summary')
  return (
    <details {...props}>
      {/* Without a summary, the browser adds its own and then renumbers every list on the page. */}
      {!hasSummary && <summary>Details</summary>}
      {children}
    </details>
  )
}

/** An ordered list. It is indented further if its numbers have several digits, which would otherwise stick out. */
function MarkdownList({ node, ...props }: With<'ol'>) {
  return <ol {...props} style={{ ...props.style, paddingInlineStart: node && listIndent(numbersIn(node)) }} />
}

/** A paragraph. If it is only a line in bold, it is styled as a label for what follows. */
function MarkdownParagraph({ node, ...props }: With<'p'>) {
  const [only, ...more] = node?.children ?? []
  const isLabel = !more.length && only?.type === 'element' && only.tagName === 'strong'
  return <p {...props} className={isLabel ? 'markdown-section-label' : props.className} />
}
