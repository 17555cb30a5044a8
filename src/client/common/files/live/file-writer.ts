import type { TextEdit } from '../../../../shared/text-edits.ts'
import { followMovedFiles, pathAfter } from './moved-files.ts'
import { isOwnWrite, noteOwnWrite } from './own-writes.ts'
import type { TextFiles } from './text-files.ts'

/** A program that writes so soon after a save may have read the file before it. */
const UNREAD_MS = 5000
const UNREAD_SAVES = 6

type Writing = {
  baseVersion: string
  content: string | TextEdit[]
}

type FileWriter = {
  files: Pick<TextFiles, 'isMissing' | 'movedTo' | 'write'>
  hostPath: string
  /** Returns the whole text on screen, for a file that must be created. */
  whole: () => string
}

const openTexts = new Map<string, () => string>()
/** Returns the text that an editor shows of a file, which may be all that is left of it. Undefined if no editor has the file open. */
export const openTextOf = (hostPath: string): string | undefined => openTexts.get(hostPath)?.()

/**
 * Writes the file that an editor has open, wherever it is moved meanwhile. Remembers the last saves, each with what the editor must know
 * about it.
 */
export function createFileWriter<Save extends object>({ files, hostPath, whole }: FileWriter) {
  openTexts.set(hostPath, whole)
  let path = hostPath
  const stopFollowing = followMovedFiles((moved) => (path = pathAfter(moved, path) ?? path))
  let saves: (Save & { at: number })[] = []
  let bringsBack = false

  return {
    /** Where the file is now. */
    path: () => path,
    async write({ baseVersion, content }: Writing) {
      const mayMake = bringsBack
      bringsBack = false
      const at = path
      try {
        return await files.write({ baseVersion, content, path: at })
      } catch (error) {
        if (!(await files.isMissing(at))) throw error
        // The news of a move may still be on its way.
        const movedTo = path === at ? await files.movedTo?.(at) : path
        if (movedTo !== undefined) return files.write({ baseVersion, content, path: (path = movedTo) })
        if (!mayMake) throw error
        return files.write({ content: whole(), path: at })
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
      stopFollowing()
      if (openTexts.get(hostPath) === whole) openTexts.delete(hostPath)
    },
    /** The version on disk already takes these saves into account. */
    forgetSaves() {
      saves = []
    },
  }
}
