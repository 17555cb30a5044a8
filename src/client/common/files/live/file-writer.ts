import type { TextEdit } from '../../../../shared/text-edits.ts'
import { followMovedFiles, pathAfter } from './moved-files.ts'
import { isOwnWrite, noteOwnWrite } from './own-writes.ts'
import type { OpenSince, ReadText, TextFiles } from './text-files.ts'

/** A program that writes so soon after a save may have read the file before it. */
const UNREAD_MS = 5000
const UNREAD_SAVES = 6

type Writing = {
  baseVersion: string
  content: string | TextEdit[]
}

type FileWriter = {
  files: Pick<TextFiles, 'isMissing' | 'movedTo' | 'readNewer' | 'write'>
  hostPath: string
  /** The version of the file that the editor last knew. */
  version: () => string
  /** Returns the whole text on screen, for a file that must be created. */
  whole: () => string
}

type OpenText = { whole: () => string; open: () => OpenSince }
const openTexts = new Map<string, OpenText>()
/** Returns the text that an editor shows of a file, which may be all that is left of it. Undefined if no editor has the file open. */
export const openTextOf = (hostPath: string): string | undefined => openTexts.get(hostPath)?.whole()
/** What is needed to look for a file that an editor has open. */
export const openSinceOf = (hostPath: string): OpenSince | undefined => openTexts.get(hostPath)?.open()

/**
 * Writes the file that an editor has open, wherever it is moved meanwhile. Remembers the last saves, each with what the editor must know
 * about it.
 */
export function createFileWriter<Save extends object>({ files, hostPath, version, whole }: FileWriter) {
  let path = hostPath
  let since = Date.now()
  /** Where the editor last read or wrote the file. */
  let metAt = hostPath
  const open = () => ({ since, version: version() })
  const text = { open, whole }
  openTexts.set(hostPath, text)
  const leave = () => openTexts.get(path) === text && openTexts.delete(path)
  function follow(next: string) {
    if (next === path) return
    leave()
    path = next
    openTexts.set(path, text)
    since = Date.now()
  }
  const stopFollowing = followMovedFiles((moved) => follow(pathAfter(moved, path) ?? path))
  async function meeting<Answer>(at: string, meet: (movedFrom?: string) => Promise<Answer>): Promise<Answer> {
    const answer = await meet(at === metAt ? undefined : metAt)
    metAt = at
    return answer
  }
  const write = (at: string, save: Writing) =>
    meeting(at, (movedFrom) => files.write({ ...save, path: at, ...(movedFrom !== undefined && { movedFrom }) }))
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
        return await write(at, { baseVersion, content })
      } catch (error) {
        if (!(await files.isMissing(at))) throw error
        // The news of a move may still be on its way.
        const movedTo = path === at ? await files.movedTo?.(at, open()) : path
        if (movedTo !== undefined) {
          follow(movedTo)
          return write(movedTo, { baseVersion, content })
        }
        if (!mayMake) throw error
        return files.write({ content: whole(), path: at })
      }
    },
    /** Returns null if the file still has the version that the editor last knew. */
    readNewer: (): Promise<ReadText | null> => meeting(path, (movedFrom) => files.readNewer(path, version(), movedFrom)),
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
      leave()
    },
    /** The version on disk already takes these saves into account. */
    forgetSaves() {
      saves = []
    },
  }
}
