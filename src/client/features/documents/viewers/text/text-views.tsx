/*
 * Shows the text of a file as highlighted code, as plain text, or as formatted Markdown or a
 * message. The three views only lay the text out: each hands a render function to one shared
 * component, which loads the text by its address, shows the loading and error states, and limits
 * the length. A render function therefore runs only once loading is over without an error, and
 * gets at most GLANCE_CHARS characters.
 */
import { isMessageDocument, parseMessage } from '@tesselwick/shared/reply-fences/message.ts'
import type { ReactNode } from 'react'
import { getLanguageFromFilePath } from '../../../../../shared/syntax-highlight-names.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { UNTRUSTED_TASK_FILE_IMAGE_KINDS } from '../../../../common/markdown/image-policy.ts'
import { MessageCard } from '../../../../common/markdown/message-card/message-card.tsx'
import { SessionMarkdown } from '../../../../common/markdown/session-markdown.tsx'
import { CodeBlock } from '../../../../common/code-blocks/code-block.tsx'
import { FileLoading } from '../../../../common/pictures/file-loading.tsx'
import { FileTextError, GLANCE_CHARS, HowItBegins, useFileText } from './use-file-text.tsx'

/** Wraps lines at the view's width, and keeps all other whitespace. */
const wrapLinesClassName = 'whitespace-pre-wrap wrap-anywhere'
/**
 * Goes with `w-max`, which lets the box grow to its longest line, so that the padding also
 * surrounds lines wider than the view.
 */
const wholeLinesClassName = 'whitespace-pre'

type TextViewProps = { url: string; wrapLines: boolean }

/**
 * The wrapping classes select the `pre` inside, because that element is drawn by CodeBlock and not
 * here.
 */
export const CodeView = ({ filename, url, wrapLines }: TextViewProps & { filename: string }) => (
  <FileText url={url}>
    {(text) => (
      <div
        className={cn(
          'min-h-full p-4 text-sm [&_pre]:font-mono',
          wrapLines ? '[&_pre]:whitespace-pre-wrap [&_pre]:wrap-anywhere' : 'w-max',
        )}
      >
        <CodeBlock code={text} language={getLanguageFromFilePath(filename)} />
      </div>
    )}
  </FileText>
)

/** Shows a plain text file for reading. Each line takes the direction of its own script. */
export const PlainTextView = ({ url, wrapLines }: TextViewProps) => (
  <FileText url={url}>
    {(text) => (
      <div
        className={cn(
          'p-8 text-sm leading-relaxed [unicode-bidi:plaintext]',
          wrapLines ? wrapLinesClassName : `w-max ${wholeLinesClassName}`,
        )}
      >
        {text}
      </div>
    )}
  </FileText>
)

/** Shows a formatted Markdown file. A file that holds a message is shown as that message. */
export const MarkdownPreview = ({ url }: { url: string }) => (
  <FileText url={url}>
    {(text) =>
      isMessageDocument(text) ? (
        <div className="mx-auto max-w-180 p-8">
          <MessageCard message={parseMessage(text)} />
        </div>
      ) : (
        <SessionMarkdown
          // The margins belong to the text, so that a selection can begin there.
          className="min-h-full px-[max(2rem,calc(50%-18.5rem))] pt-8 pb-24"
          documentUrl={url}
          headings="document"
          imageKinds={UNTRUSTED_TASK_FILE_IMAGE_KINDS}
          isReply={false}
          markdown={text}
          size="md"
        />
      )
    }
  </FileText>
)

function FileText({ children, url }: { children: (text: string) => ReactNode; url: string }) {
  // The query keeps the previous text as a placeholder while a new address loads, so the loading
  // picture appears only when there is no earlier text to show.
  const { data: text = '', error, isLoading } = useFileText({ mostChars: GLANCE_CHARS, url })
  if (isLoading) return <FileLoading />
  if (error) return <FileTextError error={error} />
  // The reader stops by bytes, at four for each character, so a longer text can still arrive here.
  // A plain ASCII file of 3,000,000 bytes is below the limit of 4,000,000 and is read whole, and
  // is then cut to 1,000,000 characters.
  if (text.length <= GLANCE_CHARS) return children(text)
  return (
    <>
      <div className="sticky top-0 left-0 z-10 bg-background">
        <HowItBegins />
      </div>
      {children(text.slice(0, GLANCE_CHARS))}
    </>
  )
}
