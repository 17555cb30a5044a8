import { closeSync, constants, fsyncSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { untilDiskAnswers } from '../files/answering-disks.ts'
import { CONFLICT_MARKER } from '../files/conflict-copies.ts'
import { makeFolderInDataSync } from '../files/data-folder.ts'
import { holdWithin, openOwnFile, openOwnFileToRead } from '../files/held-folder.ts'
import { codeOf, READ_FLAGS } from '../files/own-file.ts'
import { replaceReadOnlySync } from '../files/replace-file.ts'
import { withReserveSync } from '../files/reserve.ts'
import { deviceFolders } from '../files/watch-devices.ts'
import { syncDirectoryNow } from '../files/write-once.ts'
import type { DeviceId } from '../ids/device-id.ts'
import { checkDomain, TEXT_FIELDS } from './domains.ts'
import { SyncedFold } from './synced-fold.ts'
import { textToAppend, recordsFor, type SyncedOp } from './synced-lines.ts'
import { namesIn } from '../files/names-in.ts'

export type SyncedPlace = { device: DeviceId; devicesDir: string }

type Domain = { devicesDir: string; domain: string }

/** Reads the files of all devices for one domain. If a file has to be downloaded first, only this caller waits. */
export async function readSyncedFiles({ devicesDir, domain }: Domain): Promise<SyncedFold> {
  checkDomain(domain)
  await untilDiskAnswers(devicesDir)
  const files = syncedFiles(devicesDir, domain)
  const held = await Promise.all(files.map((file) => readToEnd(file, devicesDir).then(hold(file), lastOf(file))))
  return foldOf(domain, files, held)
}

/** Like `readSyncedFiles`, but synchronous, for changes that nothing may interrupt. */
export function foldSyncedFiles({ devicesDir, domain }: Domain): SyncedFold {
  checkDomain(domain)
  const files = syncedFiles(devicesDir, domain)
  const held = files.map((file) => {
    try {
      return hold(file)(readNow(file, devicesDir))
    } catch (error) {
      return lastOf(file)(error)
    }
  })
  return foldOf(domain, files, held)
}

/** Ignores files that could never be read. */
function foldOf(domain: string, files: readonly string[], held: readonly (Buffer | undefined)[]): SyncedFold {
  const fold = new SyncedFold(TEXT_FIELDS[domain])
  held.forEach((bytes, i) => bytes && fold.add(files[i], bytes))
  return fold
}

/**
 * The last known contents of each file, used while a sync service or a virus scanner locks it. Otherwise, a change made in that moment
 * would ignore everything in the file and override it.
 */
const lastHeld = new Map<string, Buffer>()

const hold = (file: string) => (held: Buffer) => {
  lastHeld.set(file, held)
  return held
}
const lastOf = (file: string) => (error: unknown) => {
  if (codeOf(error) === 'ENOENT') lastHeld.delete(file)
  return lastHeld.get(file)
}

/** Writes changes to the device's own file and flushes it. Returns the keys that changed. */
export const applySyncedOps = (given: SyncedWrite): string[] => withReserveSync(ownSyncedFile(given), () => applyNow(given))

type SyncedWrite = SyncedPlace & { domain: string; ops: readonly SyncedOp[]; now?: number }

function applyNow(given: SyncedWrite): string[] {
  const { device, devicesDir, domain, ops, now = Date.now() } = given
  const fold = foldSyncedFiles({ devicesDir, domain })
  const file = ownSyncedFile(given)
  // Throws if the file can't be read. Otherwise, deleting a key that only this file contains would seem to succeed.
  const held = readOwnNow(file, devicesDir)
  const lines = recordsFor(ops, { newest: (key) => fold.newest(key), seen: (key) => fold.seen(key), device, now, equal: isDeepStrictEqual })
  if (!lines.length) return []
  const text = textToAppend(held, lines)
  makeFolderInDataSync(devicesDir)
  keepWritable(file, held, devicesDir)
  const descriptor = openOwnFile({ file, flags: APPEND_FLAGS, folder: devicesDir, make: true })
  try {
    writeFileSync(descriptor, text)
    fsyncSync(descriptor)
  } finally {
    closeSync(descriptor)
  }
  if (!held.length) syncDirectoryNow(path.dirname(file))
  return lines.map(({ key }) => key)
}

/** Makes sure that a device's own file with these bytes can be added to. */
export function keepWritable(file: string, held: Uint8Array, devicesDir: string): void {
  if (!held.length) return
  using folder = holdWithin(path.dirname(devicesDir), path.dirname(file))
  replaceReadOnlySync(folder.at(path.basename(file)), () => held)
}

export const APPEND_FLAGS = constants.O_WRONLY | constants.O_APPEND | constants.O_CREAT

/** The device's own file for a domain, and the only one to which it writes. */
export const ownSyncedFile = ({ device, devicesDir, domain }: SyncedPlace & { domain: string }) =>
  path.join(devicesDir, device, `${domain}.jsonl`)

/** Whether this is the name of a domain's file, or of a sync service's copy of it. */
export function isSyncedFile(name: string, domain: string): boolean {
  return new RegExp(`^${domain}${CONFLICT_MARKER}?\\.jsonl$`, 'i').test(name)
}

/** The files of all devices for one domain. */
export function syncedFiles(devicesDir: string, domain: string): string[] {
  return deviceFolders(devicesDir).flatMap((device) => {
    const folder = path.join(devicesDir, device)
    return namesIn(folder).flatMap((name) => (isSyncedFile(name, domain) ? [path.join(folder, name)] : []))
  })
}

async function readToEnd(file: string, devicesDir: string) {
  const handle = await openOwnFileToRead({ file, folder: devicesDir })
  return handle.readFile().finally(() => handle.close())
}

function readNow(file: string, devicesDir: string) {
  const descriptor = openOwnFile({ file, flags: READ_FLAGS, folder: devicesDir })
  try {
    return readFileSync(descriptor)
  } finally {
    closeSync(descriptor)
  }
}

function readOwnNow(file: string, devicesDir: string) {
  try {
    return readNow(file, devicesDir)
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return Buffer.alloc(0)
    throw error
  }
}
