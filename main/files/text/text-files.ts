import { hash } from 'node:crypto'
import { constants, existsSync } from 'node:fs'
import { access, mkdir } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { codeOf, openToRead } from '@tesselwick/workspace/lib/files/own-file.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { atPersonsPlace } from '../../permissions/places/persons-place.ts'
import type { Disk } from '../disk/disk.ts'
import { resolveThroughAliases } from '../folders/aliases.ts'
import { isRefusedFile, type ViewRule } from '../view-rule.ts'
import { applyTextEdits, type TextEdit } from '../../../src/shared/text-edits.ts'
import { isBeingWritten } from './being-written.ts'
import { oneWriterAt, stampOf, writeWhole } from './write-whole.ts'

export type TextServices = {
  disk: Disk
  /** Which files are the app's own data. */
  viewRule: () => ViewRule
  platform: NodeJS.Platform
  /** On a Mac: where an alias file leads, if it is one. */
  resolveAlias?: (path: string) => Promise<string | undefined>
}

type ReadText = {
  content: string
  version: string
  /** Whether the text can be written back in the file's encoding. */
  saveable: boolean
  /** The account may read the file, and not change it. */
  isLocked?: true
}

type WrittenText =
  | { ok: true; version: string }
  /** The file has a newer text than the one that the save builds on: nothing was written. */
  | { ok: false; content: string; version: string }

/** Why a file's text is not for this app to read or to write. */
export class TextFileError extends Error {
  override readonly name = 'TextFileError'
  readonly code: 'BEING_WRITTEN' | 'FORBIDDEN' | 'TOO_LARGE' | 'UNSAVEABLE_ENCODING'

  constructor(code: TextFileError['code']) {
    super(code)
    this.code = code
  }
}

/** The tables of the older encodings are large, and no part of a start. */
const encodings = () => import('../../../src/shared/file-text.ts')

/** Most programs are done by then. */
const WRITERS_WAIT_MS = 1500
const LOOK_AGAIN_MS = 100
/** The files that lie where this app put them, by their stamps: nobody else has one of these open since before. */
const ownStamps = new Set<string>()
const KEPT_STAMPS = 500
/** The permissions of the files that were read last: one that was deleted under its editor is as private when the editor puts it back. */
const modes = new Map<string, number>()
const KEPT_MODES = 500

/** A larger file would hold up the whole app while it is handed over: it is shown in part, by its address. */
const MAX_TEXT_BYTES = 50 * 1024 * 1024

/** Equal texts have equal versions. Bytes have that of the text that they are in UTF-8. */
export const versionOf = (text: string | Uint8Array): string => hash('sha256', text, 'base64url')

/** `mostChars`: whoever could do nothing with a longer text is not sent it. */
export async function readText(given: string, services: TextServices, mostChars = Infinity): Promise<ReadText> {
  const at = await reach(given, services)
  const read = await textOf(await bytesOf(at))
  if (read.content.length > mostChars) throw new TextFileError('TOO_LARGE')
  return (await mayWrite(at)) ? read : { ...read, isLocked: true }
}

/** Whether the account may change a file that it has read. */
export const mayWrite = (at: string): Promise<boolean> =>
  access(at, constants.W_OK).then(
    () => true,
    () => false,
  )

/** The same for whoever has a version of the text: nothing when it is still that one. */
export async function readNewerText(given: string, known: string, services: TextServices): Promise<ReadText | null> {
  const bytes = await bytesOf(await reach(given, services))
  // The usual file is known again by its very bytes, long before it is read as text.
  if (versionOf(bytes) === known) return null
  const read = await textOf(bytes)
  return read.version === known ? null : read
}

async function textOf(bytes: Uint8Array): Promise<ReadText> {
  const { decodeFileText } = await encodings()
  const { encoding, saveable, text } = decodeFileText(bytes)
  return { content: text, version: versionOf(saveable && encoding === 'utf-8' ? bytes : text), saveable }
}

type Save = {
  path: string
  /** The whole text, or what is changed in the one of `baseVersion`: of a long text, that is much sooner here. */
  content: string | readonly TextEdit[]
  baseVersion?: string
}

/**
 * Saves a text in the encoding that its file is in, unless the file has another text than the one of `baseVersion` by now. Without
 * `baseVersion` a file is made where there is none.
 */
export function writeText({ baseVersion, content, path: given }: Save, services: TextServices): Promise<WrittenText> {
  // In turn from here on: of two saves asked for at once, the later one is the one that stands.
  return inTurn(`save ${given}`, async () => {
    const { decodeFileText, encodeFileText, isSaveableEncoding } = await encodings()
    const at = await reach(given, services)
    return oneWriterAt(at, async () => {
      for (const begun = Date.now(); ;) {
        const stamp = stampOf(at)
        const bytes = await bytesOf(at).catch((error: unknown) => {
          // Only where nothing is may a new file be made. One that can't be read is somebody's text.
          if (baseVersion === undefined && codeOf(error) === 'ENOENT') return undefined
          throw error
        })
        // The usual save finds the very bytes of a UTF-8 text that it builds on: they need not be read as text again.
        const there = bytes && versionOf(bytes) !== baseVersion ? decodeFileText(bytes) : undefined
        const encoding = there?.encoding ?? 'utf-8'
        if (there?.saveable === false || !isSaveableEncoding(encoding)) throw new TextFileError('UNSAVEABLE_ENCODING')
        if (there && baseVersion !== undefined) {
          const version = versionOf(there.text)
          if (version !== baseVersion) return { ok: false, content: there.text, version }
        }
        if (stamp !== undefined && !ownStamps.has(stamp) && (await isBeingWritten(at, services.platform))) {
          if (Date.now() - begun > WRITERS_WAIT_MS) throw new TextFileError('BEING_WRITTEN')
          await pause(LOOK_AGAIN_MS)
          continue
        }
        const before = () => there?.text ?? (bytes ? decodeFileText(bytes).text : '')
        const saved = encodeFileText(typeof content === 'string' ? content : applyTextEdits(before(), content), encoding)
        if (stamp === undefined) await bringFolderBack(path.dirname(at))
        // Another program wrote the file since it was read: what it wrote counts.
        if (!(await writeWhole(at, saved, { mode: modes.get(at), stamp }))) continue
        noteOwnFile(at)
        return { ok: true, version: versionOf(encoding === 'utf-8' ? saved : decodeFileText(saved).text) }
      }
    })
  })
}

/** The folder of a file that is made again may be gone with it. */
async function bringFolderBack(folder: string): Promise<void> {
  if (existsSync(folder) || folder === path.dirname(folder)) return
  await bringFolderBack(path.dirname(folder))
  // A disk that was pulled out can't be made here: the save itself tells that the place is not there.
  await atPersonsPlace(folder, ({ at }) => mkdir(at)).catch(() => {})
}

function noteOwnFile(at: string) {
  const stamp = stampOf(at)
  if (stamp === undefined) return
  ownStamps.add(stamp)
  const [oldest] = ownStamps
  if (oldest !== undefined && ownStamps.size > KEPT_STAMPS) ownStamps.delete(oldest)
}

function noteMode(at: string, mode: number) {
  modes.delete(at)
  modes.set(at, mode)
  const [oldest] = modes.keys()
  if (oldest !== undefined && modes.size > KEPT_MODES) modes.delete(oldest)
}

/** Where a path leads, on a disk that answers and not into the app's own data. */
export async function reach(given: string, services: TextServices): Promise<string> {
  if (!path.isAbsolute(given) || given.includes('\0')) throw new Error('This is not a place on this computer')
  const at = path.resolve(given)
  await services.disk.look('examine', { at }).catch((error: unknown) => {
    if (codeOf(error) === 'ETIMEDOUT') throw error
  })
  const reached = await resolveThroughAliases(at, services)
  const rule = services.viewRule()
  if (isRefusedFile(at, rule) || isRefusedFile(reached, rule)) throw new TextFileError('FORBIDDEN')
  return reached
}

export async function bytesOf(at: string): Promise<Uint8Array> {
  const file = await openToRead(at)
  try {
    const { mode, size } = await file.stat()
    noteMode(at, mode)
    if (size > MAX_TEXT_BYTES) throw new TextFileError('TOO_LARGE')
    return await file.readFile()
  } finally {
    await file.close()
  }
}
