import { statSync, type Dirent } from 'node:fs'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { foldCase, isSameName } from '@tesselwick/shared/folder-names.ts'
import { splitFrontMatter } from '@tesselwick/shared/front-matter.ts'
import { placeInHeldFolder, type JudgedFolder } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { diskRefusalOf } from '@tesselwick/workspace/lib/files/disk-refusal.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { replaceFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { readdirSync, rmSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { publisher } from '../base/publisher.ts'
import { identityOf, type FileIdentity } from '../base/files/identity.ts'
import { backFromTrash, moveToSystemTrash } from '../files/actions/trash/system-trash.ts'
import { entriesAt } from '../permissions/places/host-paths.ts'
import { holdShared } from '../shell/file-system/shared-folder.ts'
import { toldText, toldTextNow } from '../shell/file-system/told-text.ts'
import { readStamp, utcStamp } from '../draft-files/utc-stamp.ts'
import { readKeys, underOthers, type Keys, type OtherKeys } from '../../packages/shared/src/other-keys.ts'
import { readMemoryRecords, writeMemoryRecords } from './memory-records.ts'
import { MEMORY_TEXT_MAX, MemoryNameSchema, type Memory, type MemoryRecord } from './memory.ts'

const ENDING = '.md'
/** Larger files aren't memories. Since every message reads all memories, these files are ignored. */
export const FILE_MAX_BYTES = 1024 ** 2
const isStamp = (value: unknown) => typeof value === 'string' && /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d+)?Z$/.test(value)
/**
 * The fields that older builds kept in the file, and how they wrote them. They are now in the memory's record. Other programs use some of
 * these names too, in other forms or beside other fields.
 */
const EARLIER_FORMS: Record<string, (value: unknown) => boolean> = {
  chat: (value) => ChatIdSchema.safeParse(value).success,
  created: isStamp,
  session: (value) => typeof value === 'string' && value.startsWith('ses_'),
  updated: isStamp,
}
const EARLIER_KEYS: ReadonlySet<string> = new Set(Object.keys(EARLIER_FORMS))

export const isMemoryFileName = (name: string): boolean => name.endsWith(ENDING) && !name.startsWith('.')

/** Returns every memory, the newest first. */
export async function listMemories(dir: string): Promise<Memory[]> {
  const entries = await entriesAt(dir)
  const records = await readMemoryRecords(dir)
  const files = entries.filter((entry) => entry.isFile() && isMemoryFileName(entry.name))
  const memories = await Promise.all(files.map(({ name }) => readMemoryFile(dir, name, records)))
  return memories.filter((memory) => memory !== undefined).toSorted((one, other) => other.at - one.at || one.name.localeCompare(other.name))
}

async function readMemoryFile(dir: string, file: string, records: ReadonlyMap<string, MemoryRecord>): Promise<Memory | undefined> {
  const at = path.join(dir, file)
  try {
    const { mtimeMs, size } = await stat(at)
    const written = size > FILE_MAX_BYTES ? undefined : await toldText(at)
    return written === undefined ? undefined : memoryOf(dir, file, { mtimeMs, records, written })
  } catch (error) {
    // It has gone, or it is no text.
    if (codeOf(error) === 'ENOENT' || !diskRefusalOf(error)) return undefined
    // Most likely, a cloud service has it only online, or it belongs to another account.
    return { ...placeOf(dir, file, records.get(file), 0), text: '', isUnread: true }
  }
}

const nameOf = (file: string) => file.slice(0, -ENDING.length).normalize('NFC')

const placeOf = (dir: string, file: string, record: MemoryRecord | undefined, changedAt: number): Omit<Memory, 'text'> => ({
  name: nameOf(file),
  path: path.join(dir, file),
  at: (record && readStamp(record.updated)?.getTime()) ?? changedAt,
  ...(record?.chat && { chat: record.chat }),
})

function memoryOf(
  dir: string,
  file: string,
  { mtimeMs, records, written }: { mtimeMs: number; records: ReadonlyMap<string, MemoryRecord>; written: string },
): Memory | undefined {
  const { earlier, text } = splitMemoryFile(written)
  if (!text) return undefined
  return { ...placeOf(dir, file, records.get(file) ?? earlierRecord(earlier), mtimeMs), text }
}

type MemoryFile = {
  /** The values of keys that older builds used. */
  earlier: Keys['own']
  /** The keys of other programs, which stay in the file. If there are none, an older build wrote the front matter. */
  others?: OtherKeys
  text: string
}

export function splitMemoryFile(written: string): MemoryFile {
  const split = splitFrontMatter(written)
  const keys = split.ok ? readKeys(split.block, EARLIER_KEYS) : undefined
  // Front matter that isn't made of keys is the person's text.
  if (!split.ok || !keys?.isMapping) return { earlier: {}, text: textOf(written) }
  const hasComment = /(?:^|\s)#/.test(split.block)
  const isOfOlderBuild = !keys.others && !hasComment && Object.entries(keys.own).every(([key, value]) => EARLIER_FORMS[key](value))
  return { earlier: keys.own, others: isOfOlderBuild ? undefined : readKeys(split.block, new Set())?.others, text: textOf(split.body) }
}

const textOf = (written: string) => written.replaceAll('\r\n', '\n').trim()

/** Converts an older build's front matter into a record. */
export function earlierRecord(own: Keys['own']): MemoryRecord | undefined {
  const updated = readStamp(own.updated)
  if (!updated) return undefined
  const chat = ChatIdSchema.safeParse(own.chat)
  return { ...(chat.success && { chat: chat.data }), updated: utcStamp(updated) }
}

/** Saves a memory, replacing one with the same name. Throws if the name or text is invalid. */
export function saveMemory(dir: string, given: { name: string; text: string; chat?: ChatId }): { memory: Memory; replaced: boolean } {
  const text = given.text.trim()
  if (!text) throw new Error('A memory needs some text.')
  if (text.length > MEMORY_TEXT_MAX) {
    throw new Error(
      `A memory holds at most ${MEMORY_TEXT_MAX} characters; this one is ${text.length}. Keep the fact and leave the rest to the chat.`,
    )
  }
  return putMemory(dir, { ...given, name: MemoryNameSchema.parse(given.name), text })
}

/** Like `saveMemory`, for restoring a memory. Doesn't limit its text or its name, because the person may have written them. */
export function putMemory(
  dir: string,
  { at = Date.now(), chat, name, text }: { name: string; text: string; chat?: ChatId; at?: number },
): { memory: Memory; replaced: boolean } {
  const moment = new Date(Math.floor(at / 1000) * 1000)
  using folder = holdMemories(dir)
  const file = fileNamed(folder, name)
  const place = folder.at(file)
  const { mode, size = 0 } = statSync(place, { throwIfNoEntry: false }) ?? {}
  if (size > FILE_MAX_BYTES) throw new Error(`A large file that is no memory already has the name "${file}". Choose another name.`)
  const held = toldTextNow(path.join(dir, file))
  replaceFileSync(place, underOthers(text, held === undefined ? undefined : splitMemoryFile(held).others), { mode })
  writeMemoryRecords(dir, [{ file, record: { ...(chat && { chat }), updated: utcStamp(moment) } }])
  publisher.publish('memory.changed', null)
  return {
    memory: { name: nameOf(file), path: path.join(dir, file), text, at: moment.getTime(), ...(chat && { chat }) },
    replaced: held !== undefined,
  }
}

const holdMemories = (dir: string) => holdShared(path.dirname(dir), dir, { make: true })

/** Returns a memory's file name. If the file exists, it keeps its own spelling. */
function fileNamed(folder: JudgedFolder, name: string): string {
  const file = `${name}${ENDING}`
  if (!isMemoryFileName(file) || path.basename(file) !== file) throw new Error(`No memory can have the name "${name}"`)
  return fileAmong(readdirSync(folder, { withFileTypes: true }), file) ?? file
}

/** The file of a memory. Names that differ only in case are one memory, as they would be one file on many disks. */
function fileAmong(entries: readonly Dirent[], file: string): string | undefined {
  const names = entries.flatMap((entry) => (entry.isFile() && isMemoryFileName(entry.name) ? entry.name : []))
  return names.find((name) => isSameName(name, file)) ?? names.find((name) => foldCase(name) === foldCase(file))
}

/** Returns the memory with this name. Returns nothing if there is none, or if the name would lead out of the folder. */
export async function memoryNamed(dir: string, name: string): Promise<Memory | undefined> {
  const file = fileAmong(await entriesAt(dir), `${name}${ENDING}`)
  return file === undefined ? undefined : readMemoryFile(dir, file, await readMemoryRecords(dir))
}

/** A memory whose file went to the trash, and what identifies the file there. */
type ForgottenMemory = Memory & { identity: FileIdentity }

/**
 * Moves the memories with these names to the trash, or deletes them `forGood`, and returns what they were. Rejects with a `NoTrashError` if
 * there is no trash for them.
 */
export async function forgetMemories(dir: string, names: readonly string[], { forGood = false } = {}): Promise<ForgottenMemory[]> {
  const found = await Promise.all(names.map((name) => memoryNamed(dir, name)))
  const memories = Array.from(new Map(found.flatMap((memory) => (memory ? [[memory.path, memory]] : []))).values())
  if (!memories.length) return []
  const forgotten: ForgottenMemory[] = []
  using folder = holdMemories(dir)
  try {
    for (const memory of memories) {
      const file = path.basename(memory.path)
      const at = folder.at(file)
      // If this can't be recorded, the memory stays.
      writeMemoryRecords(dir, [{ file }])
      try {
        const identity = forGood ? await identityOf(at) : await moveToSystemTrash(placeInHeldFolder(folder, file))
        if (forGood) rmSync(at, { force: true })
        if (identity) forgotten.push({ ...memory, identity })
      } catch (error) {
        writeMemoryRecords(dir, [{ file, record: recordOf(memory) }])
        throw error
      }
    }
  } finally {
    publisher.publish('memory.changed', null)
  }
  return forgotten
}

const recordOf = ({ at, chat }: Pick<Memory, 'at' | 'chat'>): MemoryRecord => ({ ...(chat && { chat }), updated: utcStamp(new Date(at)) })

/**
 * Puts a forgotten memory back from the trash, as it was. Doesn't replace a newer memory with the same name. Throws if it is no longer in
 * the trash.
 */
export async function restoreMemory(dir: string, { identity, name, ...memory }: Omit<ForgottenMemory, 'path' | 'text'>): Promise<void> {
  const file = `${name}${ENDING}`
  if (!isMemoryFileName(file) || path.basename(file) !== file) throw new Error(`No memory can have the name "${name}"`)
  if (await memoryNamed(dir, name)) return
  if (!(await backFromTrash({ from: path.join(dir, file), identity }))) throw new Error('It is no longer in the Trash')
  writeMemoryRecords(dir, [{ file, record: recordOf(memory) }])
  publisher.publish('memory.changed', null)
}
