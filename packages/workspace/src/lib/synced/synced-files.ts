import { closeSync, constants, fsyncSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { CONFLICT_MARKER } from '../files/conflict-copies.ts'
import { makeFolderInDataSync } from '../files/data-folder.ts'
import { codeOf, NO_FOLLOW, openOwnFile, READ_FLAGS } from '../files/own-file.ts'
import { deviceFolders } from '../files/watch-devices.ts'
import { syncDirectoryNow } from '../files/write-once.ts'
import type { DeviceId } from '../ids/device-id.ts'
import { checkDomain } from './domains.ts'
import { SyncedFold } from './synced-fold.ts'
import { appendedTo, recordsFor, type SyncedOp } from './synced-lines.ts'

export type SyncedPlace = { device: DeviceId; devicesDir: string }

/** Folds every device's files of a domain as they stand now; what could never be read is passed over. */
export function foldSyncedFiles({ devicesDir, domain }: { devicesDir: string; domain: string }): SyncedFold {
  checkDomain(domain)
  const fold = new SyncedFold()
  for (const file of syncedFiles(devicesDir, domain)) {
    const held = heldIn(file, devicesDir)
    if (held) fold.add(file, held)
  }
  return fold
}

const lastHeld = new Map<string, Buffer>()

/**
 * What a file holds. One that a sync service or a virus scanner keeps to itself for a moment counts as it was last read: a change
 * made meanwhile would else be built on nothing, and stand over all that the file says.
 */
function heldIn(file: string, devicesDir: string): Buffer | undefined {
  try {
    const held = readNow(file, devicesDir)
    lastHeld.set(file, held)
    return held
  } catch (error) {
    if (codeOf(error) === 'ENOENT') lastHeld.delete(file)
    return lastHeld.get(file)
  }
}

/** Appends the lines that make the ops so to the device's own file, flushed, and answers the keys written. */
export function applySyncedOps(given: SyncedPlace & { domain: string; ops: readonly SyncedOp[]; now?: number }): string[] {
  const { device, devicesDir, domain, ops, now = Date.now() } = given
  const fold = foldSyncedFiles({ devicesDir, domain })
  const file = ownSyncedFile(given)
  // Fails while it can't be read: a deletion of what it alone knows would count as done.
  const held = readOwnNow(file, devicesDir)
  const lines = recordsFor(ops, { newest: (key) => fold.newest(key), device, now, equal: isDeepStrictEqual })
  if (!lines.length) return []
  const text = appendedTo(held, lines)
  makeFolderInDataSync(devicesDir)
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

export const APPEND_FLAGS = constants.O_WRONLY | constants.O_APPEND | constants.O_CREAT | NO_FOLLOW

/** The one file of a domain that a device writes. */
export const ownSyncedFile = ({ device, devicesDir, domain }: SyncedPlace & { domain: string }) =>
  path.join(devicesDir, device, `${domain}.jsonl`)

/** Whether a name is that of a domain's file, or of a copy that a sync service left beside it. */
export function isSyncedFile(name: string, domain: string): boolean {
  return new RegExp(`^${domain}${CONFLICT_MARKER}?\\.jsonl$`, 'i').test(name)
}

/** Every device's files of a domain. */
export function syncedFiles(devicesDir: string, domain: string): string[] {
  return deviceFolders(devicesDir).flatMap((device) => {
    const folder = path.join(devicesDir, device)
    return namesIn(folder).flatMap((name) => (isSyncedFile(name, domain) ? [path.join(folder, name)] : []))
  })
}

function namesIn(folder: string) {
  try {
    return readdirSync(folder)
  } catch {
    // A device's folder that cannot be listed is passed over like a file that cannot be read.
    return []
  }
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
