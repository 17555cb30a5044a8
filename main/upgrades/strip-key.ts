import { rmSync, statSync } from 'node:fs'
import { replaceFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { withoutFrontMatterKeys } from '../projects/projects/agents-file.ts'
import { readNow } from './read-now.ts'

const FOLDERS_KEY: ReadonlySet<string> = new Set(['folders'])

/**
 * Takes the folders that earlier versions granted in a project's instructions file out of it. The instructions and every other key
 * stay; a file that held nothing else goes. One that can't be read stays as it is.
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
    // Nobody can say what it holds.
    return undefined
  }
}
