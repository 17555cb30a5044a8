import { lstatSync } from 'node:fs'
import path from 'node:path'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { isDraftFileName } from '../../draft-files/draft-file.ts'

/** A name for a new file in a folder: the wanted one, or "name 2.png" and so on where that is taken. */
export function freeNameIn(folder: string, name: string): string {
  const { name: stem, ext } = path.parse(name)
  for (let number = 1; ; number++) {
    const free = number === 1 ? name : `${stem} ${number}${ext}`
    if (!lstatSync(path.join(folder, free), { throwIfNoEntry: false })) return free
  }
}

/**
 * The name under which something pasted lies in a draft's folder. A page may hand over any text: what is left of it leads
 * nowhere else, and is neither taken for a draft nor passed over as a file manager's own. None for a text that names nothing.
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
