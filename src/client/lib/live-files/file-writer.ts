import type { TextEdit } from '../../../shared/text-edits.ts'
import { movedPathOf } from './moved-files.ts'
import { isOwnWrite, noteOwnWrite } from './own-writes.ts'
import type { TextFiles } from './text-files.ts'

/** Who writes so soon after a save may have read the file before it. */
export const UNREAD_MS = 5000
const UNREAD_SAVES = 6

type Writing = {
  baseVersion: string
  content: string | TextEdit[]
}

type FileWriter = {
  files: TextFiles
  hostPath: string
  /** The whole text as it is on screen, for a file that has to be made. */
  whole: () => string
}

const openTexts = new Map<string, () => string>()
/** What an editor shows of a file, which may be all that is left of it; nothing where no editor has it open. */
export const openTextOf = (hostPath: string): string | undefined => openTexts.get(hostPath)?.()

/** Writes the file that an editor has open, and remembers its last saves, each with what the editor must know of it. */
export function createFileWriter<Save extends object>({ files, hostPath, whole }: FileWriter) {
  openTexts.set(hostPath, whole)
  let saves: (Save & { at: number })[] = []
  let bringsBack = false

  return {
    async write({ baseVersion, content }: Writing) {
      const mayMake = bringsBack
      bringsBack = false
      try {
        return await files.write({ baseVersion, content, path: hostPath })
      } catch (error) {
        const movedTo = movedPathOf(hostPath)
        if ((!mayMake && movedTo === undefined) || !(await files.isMissing(hostPath))) throw error
        if (movedTo !== undefined && !(await files.isMissing(movedTo))) return files.write({ baseVersion, content, path: movedTo })
        if (!mayMake) throw error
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
    /** The editor is gone. */
    end() {
      if (openTexts.get(hostPath) === whole) openTexts.delete(hostPath)
    },
    /** What is on disk now was written by somebody who goes on from there. */
    forgetSaves() {
      saves = []
    },
  }
}
