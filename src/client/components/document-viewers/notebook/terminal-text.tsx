import { useMemo, type ReactNode } from 'react'
import { cn } from '../../../lib/cn.ts'
import { PLAIN_STYLE, type AnsiLine } from './read/parse-ansi.ts'

/** What a program wrote to its terminal, in its colours. */
export function AnsiText({ className, lines }: { className?: string; lines: readonly AnsiLine[] }) {
  const pieces = useMemo(() => piecesOf(lines), [lines])
  return <pre className={cn('overflow-x-auto font-mono text-xs leading-5 whitespace-pre-wrap', className)}>{pieces}</pre>
}

/** Plain lines that follow each other are one text: thousands of them cost the page no more than a few. */
function piecesOf(lines: readonly AnsiLine[]): ReactNode[] {
  const pieces: ReactNode[] = []
  let plain = ''
  for (const [row, line] of lines.entries()) {
    if (row) plain += '\n'
    for (const [index, { style, text }] of line.entries()) {
      if (style === PLAIN_STYLE || (!style.bold && style.color === null)) {
        plain += text
        continue
      }
      pieces.push(
        plain,
        <span key={`${row}.${index}`} style={{ color: style.color ?? undefined, fontWeight: style.bold ? 600 : undefined }}>
          {text}
        </span>,
      )
      plain = ''
    }
  }
  pieces.push(plain)
  return pieces
}
