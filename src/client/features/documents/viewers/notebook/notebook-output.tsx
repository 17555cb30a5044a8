/*
 * Draws the outputs and Markdown text of a notebook. NotebookOutputView picks a renderer by the
 * output's type and adds a note if the output was cut. Markdown first has its long embedded
 * pictures swapped for short addresses, which are resolved through a context. Terminal text is
 * reduced to as few React children as its styles allow.
 */
import { type ReactNode, useMemo } from 'react'
import { HeldPicturesContext } from '../../../../common/markdown/contexts.ts'
import { UNTRUSTED_FILE_IMAGE_KINDS } from '../../../../common/markdown/image-policy.ts'
import { SessionMarkdown } from '../../../../common/markdown/session-markdown.tsx'
import { NotebookHtml, OutputPicture } from './html-output.tsx'
import { withAppFormulas } from './read/notebook-formulas.ts'
import type { NotebookOutput } from './read/outputs.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { PLAIN_STYLE, type AnsiLine } from './read/parse-ansi.ts'

/** Sets output text apart from the text around it. */
export const OUTPUT_BLOCK_CLASS = 'overflow-x-auto rounded-lg bg-muted px-3 py-2 font-mono text-xs leading-5 whitespace-pre'
const ERROR_BOX = 'rounded-lg border border-destructive/35 bg-destructive-soft px-3 py-2'

/**
 * Not every kind of output has `isCut`, so its presence is tested first.
 */
export const NotebookOutputView = ({ output }: { output: NotebookOutput }) => (
  <>
    <OutputContent output={output} />
    {'isCut' in output && output.isCut && (
      <p className="mt-1 text-xs text-muted-foreground">This output is very long. Only its beginning is shown.</p>
    )}
  </>
)

function OutputContent({ output }: { output: NotebookOutput }) {
  switch (output.type) {
    case 'error':
      return <AnsiText className={ERROR_BOX} lines={output.traceback} />
    case 'html':
      return <NotebookHtml html={output.html} />
    case 'image':
      return <OutputPicture alt={output.alt} src={output.src} />
    case 'json':
      return <pre className={OUTPUT_BLOCK_CLASS}>{output.json}</pre>
    case 'markdown':
      return <NotebookMarkdown source={output.markdown} />
    case 'text':
      return <AnsiText className={output.stream === 'stderr' ? ERROR_BOX : undefined} lines={output.lines} />
  }
}

/** Markdown text of a notebook. Draws only pictures that the notebook itself holds, never files beside it or web addresses. */
export function NotebookMarkdown({ source }: { source: string }) {
  // The memo also keeps the same map while the source is unchanged, so the context's readers get
  // no new value.
  const { markdown, pictures } = useMemo(() => holdPictures(withAppFormulas(source)), [source])
  return (
    <HeldPicturesContext value={pictures}>
      <SessionMarkdown headings="document" imageKinds={UNTRUSTED_FILE_IMAGE_KINDS} isReply={false} markdown={markdown} size="md" />
    </HeldPicturesContext>
  )
}

/**
 * Shorter pictures don't match and stay in the text as they are.
 */
const LONG_PICTURE = /data:(image\/[\w.+-]+);base64,[\w+/=-]{1000,}/g

/**
 * Takes long base64 out of the Markdown before it is parsed. The first PNG becomes
 * "data:image/png,picture-0", and the map leads from that address back to the full one.
 */
function holdPictures(source: string): { markdown: string; pictures: ReadonlyMap<string, string> } {
  const pictures = new Map<string, string>()
  const markdown = source.replace(LONG_PICTURE, (picture, mimeType: string) => {
    // The map grows with each match, so its size is a fresh number even when the same picture
    // occurs twice.
    const address = `data:${mimeType},picture-${pictures.size}`
    pictures.set(address, picture)
    return address
  })
  return { markdown, pictures }
}

/** What a program wrote to its terminal, in the terminal's colours. */
function AnsiText({ className, lines }: { className?: string; lines: readonly AnsiLine[] }) {
  const pieces = useMemo(() => piecesOf(lines), [lines])
  return <pre className={cn('overflow-x-auto font-mono text-xs leading-5 whitespace-pre-wrap', className)}>{pieces}</pre>
}

/** Joins consecutive plain lines into one text, so that thousands of them cost the page no more than a few. */
function piecesOf(lines: readonly AnsiLine[]): ReactNode[] {
  const pieces: ReactNode[] = []
  let plain = ''
  for (const [row, line] of lines.entries()) {
    // The break goes before each line except the first, so the text gets no extra one at its end.
    if (row) plain += '\n'
    for (const [index, { style, text }] of line.entries()) {
      // The shared plain style is the quick case. Another style object without bold or colour
      // looks the same, so it is joined too.
      if (style === PLAIN_STYLE || (!style.bold && style.color === null)) {
        plain += text
        continue
      }
      // The text gathered so far must go in before the span to keep the order. The lines "ok" and
      // a red "bad" followed by " end" give "ok\n", the span, and " end".
      pieces.push(
        plain,
        <span key={`${row}.${index}`} style={{ color: style.color ?? undefined, fontWeight: style.bold ? 600 : undefined }}>
          {text}
        </span>,
      )
      plain = ''
    }
  }
  // Adds what followed the last styled piece, or the whole text if there was none.
  pieces.push(plain)
  return pieces
}
