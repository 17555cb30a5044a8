import type { TextEdit } from '../../../shared/text-edits.ts'
import { movedPathOf } from './moved-files.ts'
import { isOwnWrite, noteOwnWrite } from './own-writes.ts'
import type { TextFiles } from './text-files.ts'

/** A program that writes so soon after a save may have read the file before it. */
export const UNREAD_MS = 5000
const UNREAD_SAVES = 6

type Writing = {
  baseVersion: string
  content: string | TextEdit[]
}

type FileWriter = {
  files: TextFiles
  hostPath: string
  /** Returns the whole text on screen, for a file that must be created. */
  whole: () => string
}

const openTexts = new Map<string, () => string>()
/** Returns the text that an editor shows of a file, which may be all that is left of it. Undefined if no editor has the file open. */
export const openTextOf = (hostPath: string): string | undefined => openTexts.get(hostPath)?.()

/** Writes the file that an editor has open. Remembers the last saves, each with what the editor must know about it. */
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
    /** The person wants to keep the file even if it was deleted, so the next write may create it. */
    bringBack() {
      bringsBack = true
    },
    saved(version: string, save: Save) {
      noteOwnWrite(version)
      saves = [...saves, { ...save, at: Date.now() }].slice(-UNREAD_SAVES)
    },
    /** Returns the saves that the writer of a version may not have seen, the latest last. */
    unreadBy: (version: string): readonly Save[] => (isOwnWrite(version) ? [] : saves.filter(({ at }) => Date.now() - at < UNREAD_MS)),
    /** The editor is closed. */
    end() {
      if (openTexts.get(hostPath) === whole) openTexts.delete(hostPath)
    },
    /** The version on disk already takes these saves into account. */
    forgetSaves() {
      saves = []
    },
  }
}
