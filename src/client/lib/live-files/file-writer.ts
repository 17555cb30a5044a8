import type { TextEdit } from '../../../shared/text-edits.ts'
import { isOwnWrite, noteOwnWrite } from './own-writes.ts'
import type { TextFiles } from './text-files.ts'

/** Who writes so soon after a save may have read the file before it. */
export const UNREAD_MS = 5000
const UNREAD_SAVES = 6

type Writing = {
  baseVersion: string
  content: string | TextEdit[]
  /** The whole text, for a file that has to be made. */
  whole: () => string
}

/** Writes the file that an editor has open, and remembers its last saves, each with what the editor must know of it. */
export function createFileWriter<Save extends object>({ files, hostPath }: { files: TextFiles; hostPath: string }) {
  let saves: (Save & { at: number })[] = []
  let bringsBack = false

  return {
    async write({ baseVersion, content, whole }: Writing) {
      const mayMake = bringsBack
      bringsBack = false
      try {
        return await files.write({ baseVersion, content, path: hostPath })
      } catch (error) {
        if (!mayMake || !(await files.isMissing(hostPath))) throw error
        return files.write({ content: whole(), path: hostPath })
      }
    },
    /** The person wants the file, even if it is gone: the next write may make it. */
    bringBack() {
      bringsBack = true
    },
    saved(version: string, save: Save) {
      noteOwnWrite(version)
      saves = [...saves, { ...save, at: Date.now() }].slice(-UNREAD_SAVES)
    },
    /** The saves that the writer of a version may not have read, the latest last. */
    unreadBy: (version: string): readonly Save[] => (isOwnWrite(version) ? [] : saves.filter(({ at }) => Date.now() - at < UNREAD_MS)),
    /** What is on disk now was written by somebody who goes on from there. */
    forgetSaves() {
      saves = []
    },
  }
}
