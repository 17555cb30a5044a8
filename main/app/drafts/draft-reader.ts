import path from 'node:path'
import { ulid } from 'ulid'
import { parseDraftFile, type DraftFile } from '../../draft-files/draft-file.ts'
import { idOfCopy, type FoundDraftFile } from '../../draft-files/draft-folders.ts'
import { haveSameWords } from '../../draft-files/sent-words.ts'
import type { DraftDisk } from './draft-disk.ts'

/** A draft file that was read. */
export type Found = FoundDraftFile & {
  form: DraftFile
  /** Whether the file doesn't contain the draft's id yet. */
  hasNewId: boolean
  /** There is no such file yet, only a folder with what goes along. */
  isLone?: true
}
/** The stamp of the file and its folder is missing if they may change again within the clock's resolution. */
type Looked = Found & { stamp?: string }

const QUIET_AFTER_MS = 2000

/** Reads the draft files of a workspace. Files that haven't changed aren't read again. `onRefused` is called once for each that is no draft. */
export function createDraftReader(rootDir: string, disk: DraftDisk, onRefused: (file: string) => void) {
  const refused = new Set<string>()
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
    const before = settled.get(found.file)
    const read = await disk.do('readFile', found, before?.stamp)
    if (!read || read.text === undefined) return read && before
    const parsed = parse(found, read.text, read.changedAt)
    if (parsed) refused.delete(found.file)
    else if (read.text.trim() && !refused.has(found.file)) {
      refused.add(found.file)
      onRefused(found.file)
    }
    return parsed && { ...parsed, ...(Date.now() - read.lastChange > QUIET_AFTER_MS && { stamp: read.stamp }) }
  }

  async function lookNow({ file, dir }: FoundDraftFile): Promise<Found | undefined> {
    const read = await disk.do('readFile', { dir, file })
    return read?.text === undefined ? undefined : parse({ dir, file }, read.text, read.changedAt)
  }

  /** One after the other, so that a disk which gives no answer is only asked once, and what the person writes meanwhile needn't wait. */
  async function each<File extends Found>(read: (found: FoundDraftFile) => Promise<File | undefined>): Promise<File[]> {
    const files: File[] = []
    for (const found of await disk.do('filesIn', rootDir)) {
      const file = await read(found)
      if (file) files.push(file)
    }
    return withOwnIds(files)
  }

  return {
    /** Returns all draft files, by the ids of their drafts. */
    all: async (): Promise<Map<string, Looked[]>> => Map.groupBy(await each(look), ({ form }) => form.id),
    /** Reads one file again. */
    now: lookNow,
    /** Returns the files that hold a draft now. */
    filesOf: async (id: string): Promise<Found[]> => (await each(lookNow)).filter(({ form }) => form.id === id),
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
 * If a draft was changed on two computers at the same time, there are two files with the same id. Mostly, a sync service puts the second one
 * beside the first, under a longer name. It becomes a draft of its own, so that neither text hides the other.
 */
function withOwnIds<File extends Found>(files: readonly File[]): File[] {
  const words = new Map<string, string>()
  const lengthOf = ({ dir, file }: File) => file.length - dir.length
  return files
    .toSorted((one, other) => lengthOf(one) - lengthOf(other))
    .map((each) => {
      const { file, form } = each
      let { id } = form
      while (!haveSameWords(words.get(id) ?? form.words, form.words)) id = idOfCopy(id, path.basename(file))
      if (!words.has(id)) words.set(id, form.words)
      return id === form.id ? each : { ...each, form: { ...form, id }, hasNewId: true }
    })
}
