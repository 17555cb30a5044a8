import type { TextEdit } from '../../../../shared/text-edits.ts'
import { followMovedFiles, pathAfter, tellMoved } from './moved-files.ts'
import { noteOwnWrite } from './own-writes.ts'
import type { MayBeOther, OpenSince, TextFiles } from './text-files.ts'

/** Of more saves, the oldest count as one. */
const MOST_SAVES = 50
/** A save by the person: what the file held before it. */
export type OwnSave = { before?: string | { text: string } }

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

type Met = (MayBeOther & { version: string }) | null

type OpenText = {
  whole: () => string
  open: () => OpenSince
  version: () => string
  /** Goes where its file is. Returns false if the text is just leaving its place itself. */
  makeRoom: () => Promise<boolean>
}
const openTexts = new Map<string, OpenText>()
/** Returns the text that an editor shows of a file, which may be all that is left of it. Undefined if no editor has the file open. */
export const openTextOf = (hostPath: string): string | undefined => openTexts.get(hostPath)?.whole()
/** What is needed to look for a file that an editor has open. */
export const openSinceOf = (hostPath: string): OpenSince | undefined => openTexts.get(hostPath)?.open()

/**
 * Writes the file that an editor has open, wherever it is moved meanwhile. Remembers the last saves, each with what the editor must know
 * about it.
 */
export function createFileWriter<Save extends OwnSave>({ files, hostPath, version, whole }: FileWriter) {
  let path = hostPath
  let since = Date.now()
  /** Where the editor last read or wrote the file. */
  let metAt = hostPath
  const open = () => ({ since, version: version(), knownAt: metAt })
  let isLeaving = false
  const readNewer = () => meet((at, knownAt) => files.readNewer(at, version(), knownAt))
  const text: OpenText = {
    open,
    version,
    whole,
    async makeRoom() {
      if (isLeaving) return false
      await readNewer().catch(() => {}) // What can't be read stays where it is.
      return true
    },
  }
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
  async function goTo(next: string) {
    isLeaving = true
    // When chapters are renumbered, the text that is open there has to leave first.
    const isFree = (await openTexts.get(next)?.makeRoom()) ?? true
    isLeaving = false
    // By now, the window may show another text at the old place.
    if (openTexts.get(path)?.version() !== version()) follow(next)
    else if (isFree) tellMoved({ from: path, to: next })
  }
  /** Reads or writes the file wherever it is. If it is no longer at its path, which another one may have taken, finds out where it went. */
  async function meet<Answer extends Met>(ask: (at: string, knownAt: string) => Promise<Answer>): Promise<Answer> {
    const at = path
    const found = await ask(at, metAt).catch(async (error: unknown) => {
      if (!(await files.isMissing(at))) throw error
      return { error }
    })
    const isMissing = found !== null && 'error' in found
    if (!isMissing && !found?.isOther) {
      metAt = at
      return found
    }
    const movedTo = path === at ? await files.movedTo?.(at, open()) : undefined
    // The news of a move has come in between.
    if (movedTo === undefined && path !== at) return meet(ask)
    if (movedTo === undefined) {
      if (isMissing) throw found.error
      return found
    }
    if (path === at && movedTo !== at) await goTo(movedTo)
    // The file there is known to be this one, even if it was written anew.
    const answer = await ask(movedTo, movedTo)
    metAt = movedTo
    return answer
  }
  let saves: (Save & { at: number })[] = []
  let bringsBack = false

  return {
    /** Where the file is now. */
    path: () => path,
    async write(save: Writing) {
      const mayMake = bringsBack
      bringsBack = false
      try {
        return await meet((at, knownAt) => files.write({ ...save, path: at, knownAt }))
      } catch (error) {
        if (!mayMake || !(await files.isMissing(path))) throw error
        return files.write({ content: whole(), path })
      }
    },
    /** Returns null if the file still has the version that the editor last knew. */
    readNewer,
    /** The person wants to keep the file even if it was deleted, so the next write may create it. */
    bringBack() {
      bringsBack = true
    },
    saved(version: string, save: Save) {
      noteOwnWrite(version)
      saves = [...saves, { ...save, at: Date.now() }]
      const [first, second, ...others] = saves
      if (others.length > MOST_SAVES - 2) saves = [{ ...first, at: second.at }, ...others]
    },
    /** Returns the saves since a moment, the latest last. */
    savesSince: (moment: number): readonly Save[] => saves.filter(({ at }) => at >= moment),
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
