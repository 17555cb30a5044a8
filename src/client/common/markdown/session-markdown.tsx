import { Markdown, type MarkdownProps } from './markdown.tsx'
import { Prose, type ProseProps } from './prose.tsx'

type SessionMarkdownProps = MarkdownProps & Partial<Pick<ProseProps, 'className' | 'headings' | 'ref' | 'size'>>

/** Formats the Markdown of a chat: replies, tools' results, and files shown in the chat. */
export const SessionMarkdown = ({
  className,
  headings = 'session',
  isReply = true,
  ref,
  size = 'sm',
  ...markdown
}: SessionMarkdownProps) => (
  <Prose className={className} headings={headings} ref={ref} size={size}>
    <Markdown isReply={isReply} {...markdown} />
  </Prose>
)
