import { lstatSync } from 'node:fs'
import path from 'node:path'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { isDraftFileName } from '../../draft-files/draft-file.ts'

/**
 * Returns a free name for a new file in a folder: the wanted one, or "name 2.png" and so on. `isTaken` knows of files that are yet to be
 * written there.
 */
export function freeNameIn(folder: string, name: string, isTaken: (file: string) => boolean = () => false): string {
  const { name: stem, ext } = path.parse(name)
  for (let number = 1; ; number++) {
    const free = number === 1 ? name : `${stem} ${number}${ext}`
    const file = path.join(folder, free)
    if (!isTaken(file) && !lstatSync(file, { throwIfNoEntry: false })) return free
  }
}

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
