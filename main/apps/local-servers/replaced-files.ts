import { constants } from 'node:fs'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { atPlace, placeBeside } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { NO_FOLLOW, NO_WAIT, openToRead, READ_FLAGS, withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { open } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { availableFilename } from '../../base/files/available-filename.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { canonicalizeThroughMissing } from '../../permissions/places/host-paths.ts'
import { placesInArgs } from './server-reach.ts'

// The person may let a server into folders that chats can't reach, as with a server for their documents. What it replaces there can't be
// kept with the chat, where Undo would find it. It goes to the trash instead.

const MOST_FILES = 20
/** Of all files together, because they are in memory during the call. */
const MOST_BYTES = 128 * 1024 * 1024
const MOST_TEXTS = 500
const LONGEST_PATH = 1024

/** How the servers' calls have left files, by real path. What a server wrote itself needn't be kept. */
const leftByServers = new Map<string, string>()

type Held = { bytes: Buffer; file: string; mode: number; real: string; stamp: string }
/** Without a trash, the copy is beside the file. */
type Kept = { file: string; copy: string; isTrashed: boolean }

type ServerCall = {
  serverArgs?: readonly string[] | undefined
  callArgs: unknown
  /** Whether the chat's own means keep the file. */
  isKept: (real: string) => boolean
}

/** Runs a call of a server, and puts into the trash what the files that it names held before, if it changed them. */
export async function keepReplaced<Answer>(of: ServerCall, call: () => Promise<Answer>): Promise<{ answer: Answer; kept: Kept[] }> {
  const places = placesInArgs(of.serverArgs).map((place) => canonicalizeThroughMissing(place) ?? place)
  const judge = (real: string) => {
    if (!places.some((place) => isAtOrIn(place, real))) throw withCode('EACCES', `${real} isn't open to the server`)
  }
  const named = textsIn(of.callArgs)
    .filter((text) => text !== '' && text.length < LONGEST_PATH && !/[\n\0]/.test(text))
    .flatMap((text) => (path.isAbsolute(text) ? [text] : places.map((place) => path.join(place, text))))
  const files = [...new Set([...places, ...named])]
  const held = new Map<string, Held>()
  let bytesLeft = MOST_BYTES
  for (const file of files) {
    const found = await hold(file, { bytesLeft, judge, isKept: (real) => held.has(real) || of.isKept(real) })
    if (!found) continue
    held.set(found.real, found)
    bytesLeft -= found.bytes.length
  }
  const kept: Kept[] = []
  try {
    return { answer: await call(), kept }
  } finally {
    // Includes files that the call has only moved.
    const unchanged = new Set(await Promise.all(files.map(stampAt)))
    for (const each of held.values()) {
      if (unchanged.has(each.stamp)) continue
      if (kept.length === MOST_FILES) break
      const copy = await putAside(each, judge).catch(captureFor('apps'))
      if (copy) kept.push(copy)
    }
  }
}

type Judge = (real: string) => void

type Holding = { bytesLeft: number; judge: Judge; isKept: (real: string) => boolean }

/** Reads a file before the call. Undefined if there is none, if it is kept already, or if a server wrote it. */
async function hold(file: string, { bytesLeft, isKept, judge }: Holding): Promise<Held | undefined> {
  try {
    return await atPlace(file, { follow: true, judge }, async ({ at, real }) => {
      if (isKept(real)) return undefined
      const handle = await openToRead(at, READ_FLAGS | NO_FOLLOW, bytesLeft)
      try {
        const stats = await handle.stat()
        const stamp = stampOf(stats)
        if (leftByServers.get(real) === stamp) return undefined
        return { bytes: await handle.readFile(), file, mode: stats.mode & 0o777, real, stamp }
      } finally {
        await handle.close()
      }
    })
  } catch {
    // The text names no file, or one that the server can't reach.
    return undefined
  }
}

/** Puts a copy of what the file held into the trash if the call has changed it. */
async function putAside({ bytes, file, mode, real, stamp }: Held, judge: Judge): Promise<Kept | undefined> {
  return atPlace(file, { follow: true, judge }, async (place) => {
    const { at, found } = place
    const now = found && stampOf(found)
    if (now === stamp) return undefined
    if (now) leftByServers.set(real, now)
    const folder = path.dirname(at)
    const copy = await availableFilename(folder, path.basename(real))
    // The server may have put a link there meanwhile, which could lead anywhere.
    const handle = await open(place.folder.at(copy), constants.O_WRONLY | NO_WAIT)
    try {
      await handle.chmod(mode)
      await handle.writeFile(bytes)
    } finally {
      await handle.close()
    }
    const { trashItem } = getWorkspaceConfig()
    const isTrashed = await trashItem?.(placeBeside(place, copy)).then(
      () => true,
      () => false,
    )
    return { file, copy, isTrashed: isTrashed ?? false }
  })
}

const stampOf = ({ ino, mtimeMs, size }: { ino: number; mtimeMs: number; size: number }) => [ino, mtimeMs, size].join()

const stampAt = (file: string) => stat(file).then(stampOf, () => undefined)

function textsIn(value: unknown): string[] {
  const texts: string[] = []
  const waiting = [value]
  while (waiting.length && texts.length < MOST_TEXTS) {
    const next = waiting.pop()
    if (typeof next === 'string') texts.push(next)
    else if (next && typeof next === 'object') waiting.push(...Object.values(next))
  }
  return texts
}
