import { hash } from 'node:crypto'
import { constants, existsSync, lstatSync } from 'node:fs'
import { access } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { awayMounts, mountOf, mounts } from '@tesselwick/workspace/lib/files/mount-table.ts'
import { codeOf, openToRead, whereIsOpen, withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { keepLatest } from '../../../src/shared/keep-latest.ts'
import { makePersonsFolder, noteShown } from '../../permissions/places/persons-place.ts'
import type { Disk } from '../disk/disk.ts'
import { resolveThroughAliases } from '../folders/aliases.ts'
import { hearDisks, isOnSilentDisk } from '../../base/disks/silent-disks.ts'
import { followReplaced, identityOf, isSameFileIdentity, type FileIdentity } from '../../base/files/identity.ts'
import { announcePersonsFile } from '../../base/files/persons-files.ts'
import { isRefusedFile, type ViewRule } from '../view-rule.ts'
import { applyTextEdits, type TextEdit } from '../../../src/shared/text-edits.ts'
import { isBeingWritten } from './being-written.ts'
import { oneWriterAt, fileStampOf, realFile, writeWhole } from './write-whole.ts'

export type TextServices = {
  disk: Disk
  /** Which files are the app's own data. */
  viewRule: () => ViewRule
  platform: NodeJS.Platform
  /** On a Mac: where a file leads if it is an alias. */
  resolveAlias?: (path: string) => Promise<string | undefined>
}

type ReadText = {
  content: string
  version: string
  /** Whether the text can be written back in the file's encoding. */
  saveable: boolean
  /** The account may read the file but not change it. */
  isLocked?: true
}

/** Another file has taken the place of the one that the caller knew. It may be its next version, or another text. */
type MayBeOther = { isOther?: true }

type WrittenText =
  | { ok: true; version: string }
  /** The file has changed since the version that the save is based on. Nothing was written. */
  | ({ ok: false; content: string; version: string } & MayBeOther)

/** Why the app can't read or write a file as text. */
export class TextFileError extends Error {
  override readonly name = 'TextFileError'
  readonly code: 'BEING_WRITTEN' | 'FOLDER_GONE' | 'FORBIDDEN' | 'TOO_LARGE' | 'UNSAVEABLE_ENCODING'

  constructor(code: TextFileError['code']) {
    super(code)
    this.code = code
  }
}

/** Loaded only when needed: the tables for older encodings are large. */
const encodings = () => import('../../../src/shared/file-text.ts')

/** Most programs finish writing within this time. */
const WRITERS_WAIT_MS = 1500
const LOOK_AGAIN_MS = 100
/** Stamps of files that this app wrote. No other program can still have one of these open from before. */
const ownStamps = new Set<string>()
const KEPT_STAMPS = 500
/**
 * The permissions of recently read files. If a file is deleted while it is being edited, the editor makes it again with the same
 * permissions.
 */
const modes = new Map<string, number>()
const KEPT_MODES = 500
/** Which files had these versions at these paths, as the windows spell them, when they were last read or written. */
const lastKnown = new Map<string, FileIdentity>()
const MOST_LAST_KNOWN = 2000
followReplaced(({ is, was }) => {
  for (const [key, identity] of lastKnown) if (isSameFileIdentity(identity, was)) lastKnown.set(key, is)
})

/** Passing a larger file to a window would block the whole app. Such a file is shown in part, through its address. */
const MAX_TEXT_BYTES = 50 * 1024 * 1024

/** Equal texts have equal versions. Bytes have the version of the text that they hold in UTF-8. */
export const versionOf = (text: string | Uint8Array): string => hash('sha256', text, 'base64url')

type Reading = {
  /** For callers that have no use for a longer text. */
  mostChars?: number | undefined
  /** The person has opened the file, and sees it from now on. */
  isOpened?: boolean | undefined
}

export async function readText(given: string, services: TextServices, { isOpened, mostChars = Infinity }: Reading = {}): Promise<ReadText> {
  const at = await reach(given, services)
  const read = await textOf(await readFileBytes(at, isOpened ? (real) => noteShown(at, real) : undefined))
  if (read.content.length > mostChars) throw new TextFileError('TOO_LARGE')
  await noteKnown(given, read.version)
  return (await mayWrite(at)) ? read : { ...read, isLocked: true }
}

/** Whether the account may change a file that it has read. */
export const mayWrite = (at: string): Promise<boolean> =>
  access(at, constants.W_OK).then(
    () => true,
    () => false,
  )

/** A version that the caller has of a text, and where the text was when the caller last read or wrote it, if that was elsewhere. */
type Known = { path: string; version: string; knownAt?: string | undefined }

/** Reads the text again for a caller that has a version of it. Returns null if that is still the current one. */
export async function readNewerText(known: Known, services: TextServices): Promise<(ReadText & MayBeOther) | null> {
  const { path: given, version } = known
  const bytes = await readFileBytes(await reach(given, services))
  // Most files can be recognized by their bytes, without decoding them.
  const read = versionOf(bytes) === version ? undefined : await textOf(bytes)
  const isNewer = read !== undefined && read.version !== version
  const newer = isNewer ? { ...read, ...(await mayBeOther(known)) } : null
  await noteKnown(given, newer?.version ?? version, newer?.isOther ? undefined : fileOf(known))
  return newer
}

/** Give the `file` if it is known: another one may have taken the path a moment ago. */
async function noteKnown(given: string, version: string, file?: FileIdentity): Promise<void> {
  // So that its disk is known if it is unplugged.
  mounts()
  const identity = file ?? (await identityOf(given).catch(() => null))
  if (identity) keepLatest(lastKnown, versionAt(given, version), identity, MOST_LAST_KNOWN)
}

const versionAt = (given: string, version: string) => `${version} ${given}`

/** The file that had a version of a text when it was last read or written. Undefined if this isn't known. */
export const fileOf = ({ knownAt, path: given, version }: Known): FileIdentity | undefined =>
  lastKnown.get(versionAt(knownAt ?? given, version))

async function mayBeOther(known: Known): Promise<MayBeOther> {
  const file = fileOf(known)
  return !file || isSameFileIdentity(file, await identityOf(known.path)) ? {} : { isOther: true }
}

/** Whether a file is the one that the caller knew elsewhere: it has its identity, or the text that the caller last knew. */
export async function isKnownText(known: Known, services: TextServices): Promise<boolean> {
  const [file, there] = [fileOf(known), await identityOf(known.path)]
  // Sticks don't keep when a file was created, and each numbers its files alike.
  if (file && isSameFileIdentity(file, there) && (file.born !== undefined || isDeepStrictEqual(file.file, there?.file))) return true
  return (await textOf(await readFileBytes(await reach(known.path, services)))).version === known.version
}

async function textOf(bytes: Uint8Array): Promise<ReadText> {
  const { decodeFileText } = await encodings()
  const { encoding, saveable, text } = decodeFileText(bytes)
  return { content: text, version: versionOf(saveable && encoding === 'utf-8' ? bytes : text), saveable }
}

type Save = {
  path: string
  /** The whole text, or only the changes to the text of `baseVersion`. For a long text, changes are much quicker to send. */
  content: string | readonly TextEdit[]
  baseVersion?: string | undefined
  /** Where the file was when the caller last read or wrote it, if that was elsewhere. */
  knownAt?: string | undefined
}

/**
 * Saves a text in the encoding of its file. Writes nothing if the file's text is no longer that of `baseVersion`. Without `baseVersion`, a
 * missing file is created.
 */
export function writeText({ baseVersion, content, knownAt, path: given }: Save, services: TextServices): Promise<WrittenText> {
  // Queue before any waiting, so that of two saves at the same time the later one wins.
  return inTurn(`save ${given}`, async () => {
    const { decodeFileText, encodeFileText, isSaveableEncoding } = await encodings()
    const at = await reach(given, services)
    return oneWriterAt(at, async () => {
      for (const begun = Date.now(); ;) {
        const stamp = fileStampOf(at)
        const bytes = await readFileBytes(at).catch((error: unknown) => {
          // Made again in the empty folder that an unplugged disk leaves, it would be hidden once the disk is back.
          if (codeOf(error) === 'ENOENT' && mountOf(realFile(at), awayMounts()))
            throw withCode('ENODEV', `the disk of “${path.basename(at)}” is gone`)
          // Create a file only if there is none. One that can't be read holds somebody's text.
          if (baseVersion === undefined && codeOf(error) === 'ENOENT') return undefined
          if (codeOf(error) === 'ENOENT' && !existsSync(path.dirname(at))) throw new TextFileError('FOLDER_GONE')
          throw error
        })
        // Usually the bytes are still those of `baseVersion`, and needn't be decoded again.
        const there = bytes && versionOf(bytes) !== baseVersion ? decodeFileText(bytes) : undefined
        const encoding = there?.encoding ?? 'utf-8'
        if (there?.saveable === false || !isSaveableEncoding(encoding)) throw new TextFileError('UNSAVEABLE_ENCODING')
        if (there && baseVersion !== undefined) {
          const version = versionOf(there.text)
          if (version !== baseVersion) {
            const other = await mayBeOther({ knownAt, path: given, version: baseVersion })
            await noteKnown(given, version)
            return { ok: false, content: there.text, version, ...other }
          }
        }
        if (stamp !== undefined && !ownStamps.has(stamp) && (await isBeingWritten(at, services.platform))) {
          if (Date.now() - begun > WRITERS_WAIT_MS) throw new TextFileError('BEING_WRITTEN')
          await pause(LOOK_AGAIN_MS)
          continue
        }
        const before = () => there?.text ?? (bytes ? decodeFileText(bytes).text : '')
        const saved = encodeFileText(typeof content === 'string' ? content : applyTextEdits(before(), content), encoding)
        // If a file has to be created again, its folder may be gone too.
        if (stamp === undefined) {
          await makePersonsFolder(path.dirname(at))
          if (!existsSync(path.dirname(at))) throw new TextFileError('FOLDER_GONE')
        }
        const was = lstatSync(at, { throwIfNoEntry: false })
        // Another program wrote the file in the meantime. Start over with its text.
        if (!(await writeWhole(at, saved, { mode: modes.get(at), read: bytes, stamp }))) {
          if (Date.now() - begun > WRITERS_WAIT_MS) throw new TextFileError('BEING_WRITTEN')
          continue
        }
        noteOwnFile(at)
        announcePersonsFile({ at, saved: { bytes: saved, had: bytes, was } })
        const version = versionOf(encoding === 'utf-8' ? saved : decodeFileText(saved).text)
        await noteKnown(given, version, baseVersion === undefined ? undefined : fileOf({ knownAt, path: given, version: baseVersion }))
        return { ok: true, version }
      }
    })
  })
}

function noteOwnFile(at: string) {
  const stamp = fileStampOf(at)
  if (stamp === undefined) return
  ownStamps.add(stamp)
  const [oldest] = ownStamps
  if (oldest !== undefined && ownStamps.size > KEPT_STAMPS) ownStamps.delete(oldest)
}

const noteMode = (at: string, mode: number) => keepLatest(modes, at, mode, KEPT_MODES)

const diskGone = (at: string) => withCode('ENODEV', `the disk of “${path.basename(at)}” isn’t connected`)

/** Follows a path. Rejects if its disk doesn't let it be followed, or if it leads to the app's own data. */
export async function reach(given: string, services: TextServices): Promise<string> {
  if (!path.isAbsolute(given) || given.includes('\0')) throw new Error('This is not a place on this computer')
  const at = path.resolve(given)
  await services.disk.look('examine', { at }).catch((error: unknown) => {
    if (codeOf(error) !== 'ENOENT' && codeOf(error) !== 'ENOTDIR') throw error
  })
  // A disk that was away or silent may be back.
  if (isOnSilentDisk(at)) await hearDisks([at])
  if (isOnSilentDisk(at)) throw diskGone(at)
  const reached = await resolveThroughAliases(at, services)
  const rule = services.viewRule()
  if (isRefusedFile(at, rule) || isRefusedFile(reached, rule)) throw new TextFileError('FORBIDDEN')
  return reached
}

export async function readFileBytes(at: string, onOpen?: (real: string) => void): Promise<Uint8Array> {
  const file = await openToRead(at)
  try {
    onOpen?.(whereIsOpen(file.fd, at))
    const { mode, size } = await file.stat()
    noteMode(at, mode)
    if (size > MAX_TEXT_BYTES) throw new TextFileError('TOO_LARGE')
    return await file.readFile()
  } finally {
    await file.close()
  }
}
