import { rmSync, statSync } from 'node:fs'
import { replaceFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { withoutFrontMatterKeys } from '../projects/projects/agents-file.ts'
import { readNow } from './read-now.ts'

const FOLDERS_KEY: ReadonlySet<string> = new Set(['folders'])

/**
 * Removes the folders that earlier versions granted from a project's instructions file. Keeps the instructions and every other field, and
 * deletes a file that contained nothing else. A file that can't be read isn't changed.
 */
export function stripKeySync(file: string): void {
  const text = textOf(file)
  const stripped = text === undefined ? undefined : withoutFrontMatterKeys(text, FOLDERS_KEY)
  if (stripped === undefined) return
  if (stripped === '') rmSync(file, { force: true })
  else replaceFileSync(file, stripped, { mode: statSync(file, { throwIfNoEntry: false })?.mode })
}

function textOf(file: string) {
  try {
    return readNow(file)
  } catch {
    return undefined
  }
}
