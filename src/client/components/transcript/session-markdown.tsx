import { Markdown, type MarkdownProps } from '../markdown/markdown.tsx'
import { Prose, type ProseProps } from '../markdown/prose.tsx'

type SessionMarkdownProps = MarkdownProps & Partial<Pick<ProseProps, 'className' | 'headings' | 'ref' | 'size'>>

/** Markdown of a chat as prose: replies, what tools answered, and files that the chat shows. */
export const SessionMarkdown = ({ className, headings = 'session', ref, size = 'sm', ...markdown }: SessionMarkdownProps) => (
  <Prose className={className} headings={headings} ref={ref} size={size}>
    <Markdown {...markdown} />
  </Prose>
)
