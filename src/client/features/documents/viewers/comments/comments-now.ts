import { isDefinedError } from '@orpc/client'
import { atLines, findLines, linesNamed } from '../../../../common/comments/comment-lines.ts'
import type { StagedComment } from '../../../../common/comments/staged-comments.ts'
import { flushOpenFile } from '../../../../common/files/live/open-editors.ts'
import { textFiles } from '../../../../common/files/live/text-files.ts'
import { delimiterOf } from '../../../../../shared/delimited-text/delimiter-of.ts'
import { parseCsv } from '../../../../../shared/delimited-text/parse-csv.ts'
import { placeCells } from '../csv/place-cells.ts'

export type CommentNow = StagedComment & { /** The text is gone from the file, or can't be told from other text. */ hasChanged?: true }

/** Finds the places of comments in their files as these are now. `current` returns the comments, which open editors update when they save. */
export async function commentsNow(current: () => readonly StagedComment[]): Promise<CommentNow[]> {
  const paths = new Set(current().flatMap(({ cells, lines, path }) => (cells || lines ? path : [])))
  const texts = new Map(await Promise.all(Array.from(paths, async (path) => [path, await savedText(path)] as const)))
  return current().map((comment) => {
    const text = texts.get(comment.path)
    return text === undefined ? comment : (placeIn(text, comment) ?? { ...comment, hasChanged: true })
  })
}

/** Returns undefined if the file can't be read now. One that is gone has no text. */
async function savedText(path: string): Promise<string | undefined> {
  try {
    await flushOpenFile(path)
    return (await textFiles.read(path)).content
  } catch (error) {
    return isDefinedError(error) && (error as { code?: unknown }).code === 'NOT_FOUND' ? '' : undefined
  }
}

function placeIn(text: string, comment: StagedComment): StagedComment | undefined {
  const { cells, lines, path, target } = comment
  if (cells) {
    const placed = placeCells(parseCsv(text, delimiterOf(path, text)), cells)
    return placed && { ...comment, ...placed }
  }
  const named = linesNamed(target)
  if (!lines || !named) return comment
  const first = findLines(text, lines)
  return first === undefined ? undefined : { ...comment, target: atLines(target, { first, last: first + named.last - named.first }) }
}
