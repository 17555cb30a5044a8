import { statSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { readWhole, readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { ulid } from 'ulid'
import { parseDraftFile, type DraftFile } from '../../draft-files/draft-file.ts'
import { draftFilesIn, idOfCopy, type FoundDraftFile } from '../../draft-files/draft-folders.ts'
import { haveSameWords } from '../../draft-files/sent-words.ts'

/** A draft file that was read. */
export type Found = FoundDraftFile & {
  form: DraftFile
  /** Whether the file doesn't contain the draft's id yet. */
  hasNewId: boolean
}
/** The stamp of the file and its folder is missing if they may change again within the clock's resolution. */
type Looked = Found & { stamp?: string }

const QUIET_AFTER_MS = 2000

/** Reads the draft files of a workspace. Files that haven't changed aren't read again. */
export function createDraftReader(rootDir: string) {
  /** New ids for files without one. An id must stay the same until it is written to its file. */
  const newIds = new Map<string, string>()
  const settled = new Map<string, Looked>()

  function parse(found: FoundDraftFile, text: string, mtime: Date): Found | undefined {
    const named = parseDraftFile(text, mtime)
    if (named) return { ...found, form: named, hasNewId: false }
    const id = newIds.get(found.file) ?? ulid()
    const form = parseDraftFile(text, mtime, id)
    if (!form) return undefined
    newIds.set(found.file, id)
    return { ...found, form, hasNewId: true }
  }

  async function look(found: FoundDraftFile): Promise<Looked | undefined> {
    try {
      const stats = await Promise.all([found.file, found.dir].map((each) => stat(each)))
      const stamp = stats.map(({ ino, mtimeMs, size }) => `${ino} ${mtimeMs} ${size}`).join()
      const before = settled.get(found.file)
      if (before?.stamp === stamp) return before
      const isQuiet = stats.every(({ mtimeMs }) => Date.now() - mtimeMs > QUIET_AFTER_MS)
      const parsed = parse(found, (await readWhole(found.file)).toString(), stats[0].mtime)
      return parsed && { ...parsed, ...(isQuiet && { stamp }) }
    } catch {
      // The file is gone, or another program has locked it. The next reading may get it.
      return undefined
    }
  }

  function lookNow({ file, dir }: FoundDraftFile): Found | undefined {
    try {
      return parse({ dir, file }, readWholeNow(file).toString(), statSync(file).mtime)
    } catch {
      return undefined
    }
  }

  return {
    /** Returns all draft files, by the ids of their drafts. */
    async all(): Promise<Map<string, Looked[]>> {
      const found = (await Promise.all(draftFilesIn(rootDir).map(look))).filter((each) => each !== undefined)
      return Map.groupBy(withOwnIds(found), ({ form }) => form.id)
    },
    /** Reads one file again. */
    now: lookNow,
    /** Returns the files that hold a draft now. */
    filesOf: (id: string): Found[] =>
      withOwnIds(draftFilesIn(rootDir).flatMap((each) => lookNow(each) ?? [])).filter(({ form }) => form.id === id),
    /** Call this once a file contains its draft's id. */
    hasId: (file: string) => void newIds.delete(file),
    /** Notes that these files have been dealt with. */
    settle(files: readonly Looked[]) {
      for (const each of files) if (each.stamp) settled.set(each.file, each)
    },
    isSettled: (files: readonly Looked[]) => files.every((each) => settled.get(each.file) === each),
  }
}

/**
 * If a draft was changed on two computers at the same time, sync services put a second file beside the first, with the same id and a longer
 * name. It becomes a draft of its own, so that neither text hides the other.
 */
function withOwnIds<File extends Found>(files: readonly File[]): File[] {
  const words = new Map<string, string>()
  const lengthOf = ({ dir, file }: File) => file.length - dir.length
  return files
    .toSorted((one, other) => lengthOf(one) - lengthOf(other))
    .map((each) => {
      const { dir, file, form } = each
      let { id } = form
      const key = () => JSON.stringify([dir, id])
      while (!haveSameWords(words.get(key()) ?? form.words, form.words)) id = idOfCopy(id, path.basename(file))
      if (!words.has(key())) words.set(key(), form.words)
      return id === form.id ? each : { ...each, form: { ...form, id }, hasNewId: true }
    })
}
