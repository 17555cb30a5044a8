import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { lineAt } from '@tesselwick/shared/line-at.ts'
import { parseFilesBlock } from '@tesselwick/shared/reply-fences/files-block.ts'
import { parseMessage } from '@tesselwick/shared/reply-fences/message.ts'
import { plainLine } from '@tesselwick/shared/plain-line.ts'
import { EXCERPT_LENGTH } from './excerpt-length.ts'
import { nameOf } from './written-file.ts'

/**
 * The one line that lists show of a reply: its first text outside of fences, without Markdown. If there is none, a summary of what is in
 * the fences.
 */
export function excerptOf(text: string, maxLength = EXCERPT_LENGTH): string {
  const cut = (line: string) => startOfText(line, maxLength)
  const files: string[] = []
  const message: string[] = []
  let fence: { info: string; length: number } | undefined
  let firstFenced = ''

  for (const { next, written } of lines(text)) {
    const line = written.trim()
    const ticks = backticks(line)
    if (!fence) {
      if (ticks >= 3) fence = { info: line.slice(ticks).trim(), length: ticks }
      else {
        const words = plainLine(line, line.includes('|') ? lineAt(text, next) : '')
        if (words) return cut(words)
      }
    } else if (ticks >= fence.length && ticks === line.length) fence = undefined
    else {
      if (fence.info === 'message') message.push(written)
      if (fence.info === 'files' && line) files.push(line)
      firstFenced ||= line
    }
  }

  const names = parseFilesBlock(files.join('\n')).map(nameOf)
  if (names.length === 1) return cut(`Wrote ${names[0]}`)
  if (names.length) return cut(`Wrote ${names.length} files: ${names.join(', ')}`)
  const { body } = parseMessage(message.join('\n'))
  const said = body.split('\n').find((line) => line.trim())
  return cut(said ? plainLine(said) : firstFenced)
}

/** Yields a text's lines one by one, because most excerpts only need the first. */
function* lines(text: string): Generator<{ next: number; written: string }> {
  for (let start = 0; start <= text.length;) {
    const found = text.indexOf('\n', start)
    const end = found < 0 ? text.length : found
    yield { next: end + 1, written: text.slice(start, end) }
    start = end + 1
  }
}

function backticks(line: string): number {
  let count = 0
  while (line[count] === '`') count++
  return count
}
