/*
 * Shows a tool's answer as images followed by its text, or a plain message if there is an error or
 * no usable answer. AnswerText picks the form of the text, from the most structured to the least:
 * a field tree, a sequence of JSON values, code, then Markdown. The open record is reported
 * separately through useReportReading.
 */
import { isRecord } from '@tesselwick/shared/is-record.ts'
import type { AppAnswer } from '../../../../shared/apps/listed-app.ts'
import { MarkdownCodeBlock } from '../../../common/code-blocks/markdown-code-block.tsx'
import { Markdown } from '../../../common/markdown/markdown.tsx'
import { Prose } from '../../../common/markdown/prose.tsx'
import { languageOf, looksLikeCode, parseSequence, splitCode } from './answer-text.ts'
import { Fields } from './fields.tsx'
import { Leaf } from './leaf.tsx'
import { useReportReading, type OnReading, type Reading } from './reading.ts'

type WholeAnswerProps = {
  answer?: AppAnswer
  /** Shown in place of the answer. */
  error?: string
  /** The answer's text as parsed JSON, if it is a single JSON value. */
  parsed?: unknown
  reading?: Reading | null
  onReading?: OnReading
}

/** Shows the answer of a tool in the form that suits its content. */
export function WholeAnswer({ answer, error, onReading, parsed, reading }: WholeAnswerProps) {
  // Called before the early return because it is a hook. The record is therefore reported even
  // while an error is shown.
  useReportReading(onReading, reading)
  // A given error wins over the answer's own text, even if it is an empty string.
  if (error !== undefined || !answer || answer.isError) {
    return <p className="text-sm wrap-anywhere whitespace-pre-wrap text-muted-foreground select-text">{error ?? answer?.text}</p>
  }
  return (
    <div className="grid min-w-0 gap-3 select-text">
      {answer.images.map((image, index) => (
        <img alt="" className="max-h-120 max-w-full justify-self-start rounded-md" key={index} src={image} />
      ))}
      <AnswerText parsed={parsed} text={answer.text} />
    </div>
  )
}

function AnswerText({ parsed, text }: { parsed: unknown; text: string }) {
  if (isRecord(parsed)) return <Fields record={parsed} />
  // Without text, only the images remain.
  if (!text) return null
  // Tried only when the text isn't a single JSON value. For example, {"a":1} {"b":2} gives two
  // field trees with a line between them.
  const sequence = parsed === undefined ? parseSequence(text) : undefined
  if (sequence) {
    return (
      <div className="grid min-w-0 gap-2 text-sm">
        {sequence.map((value, index) => (
          <div className="min-w-0 not-first:border-t not-first:border-border not-first:pt-2" key={index}>
            {isRecord(value) ? <Fields record={value} /> : <Leaf value={value} />}
          </div>
        ))}
      </div>
    )
  }
  // A parsed list also ends up here, since its text starts with a bracket, and is shown as code.
  if (/^\s*[[{]/.test(text) || looksLikeCode(text)) return <CodeAndProse text={text} />
  return <Written text={text} />
}

const Written = ({ className, text }: { className?: string; text: string }) => (
  <Prose className={className} headings="card" size="sm">
    <Markdown hideImages markdown={text} />
  </Prose>
)

function CodeAndProse({ text }: { text: string }) {
  // Sentences after a closing line, such as "This returns the total." below a "}", are taken out
  // of the code block and written under it. Without such a line, prose is empty and the whole text
  // is code.
  const { code, prose } = splitCode(text)
  return (
    <div className="grid min-w-0 gap-2">
      <Prose headings="card" size="xs">
        <MarkdownCodeBlock code={code} language={languageOf(code)} />
      </Prose>
      {prose && <Written className="text-muted-foreground" text={prose} />}
    </div>
  )
}
