import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { isDraftFileName } from '../../draft-files/draft-file.ts'

/**
 * Returns the name for a pasted file in a draft's folder. A page may supply any text. The result can't lead out of the folder, and can't be
 * mistaken for a draft or a file manager's own file. Returns nothing if the text has no usable name.
 */
export function pastedName(given: string): string | undefined {
  const last = given.split(/[/\\]/).at(-1) ?? ''
  const name = last
    .replace(/[\p{Cc}:*?"<>|]+/gu, ' ')
    .trim()
    .replace(/[. ]+$/, '')
  if (!name) return undefined
  return isDraftFileName(name) || isFileManagerRecord(name) || name.startsWith('.~') ? `Pasted ${name}` : name
}
