import { changeTextNow } from '../base/files/encoded-text.ts'
import { withoutFrontMatterKeys } from '../projects/projects/agents-file.ts'

const FOLDERS_KEY: ReadonlySet<string> = new Set(['folders'])

/**
 * Removes the folders that earlier versions granted from a project's instructions file. Keeps the instructions and every other field, and
 * deletes a file that contained nothing else. A file that can't be read isn't changed.
 */
export function stripKeySync(file: string): void {
  try {
    changeTextNow(file, (text) => withoutFrontMatterKeys(text, FOLDERS_KEY))
  } catch {
    // The folders in it have no effect any more.
  }
}
