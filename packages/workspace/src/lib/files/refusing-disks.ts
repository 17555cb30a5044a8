import { rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { untilAborted, withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { askFreeBytes } from '@tesselwick/shared/processes/free-bytes.ts'
import type { DiskRefusal } from '@tesselwick/shared/refusing-disk.ts'
import { diskRefusalOf } from './disk-refusal.ts'

// Knows which disks refuse what the app writes, and tells when they take it again. Whoever is refused keeps its content until then.

/** A disk that refuses what is written in `folder`. */
export type RefusingDisk = { folder: string; why: DiskRefusal }

const LOOK_AGAIN_MS = 1000
const ANSWERS_WITHIN_MS = 5000
/** Left free on a disk, so that the app doesn't take the last room itself. */
const LEFT_FREE_BYTES = 1024 * 1024
/** Sync services ignore names that begin like this. */
const TRIAL_NAME = '.~trial'

/** By folder. */
const refusing = new Map<string, DiskRefusal>()
/** The folders that are being tried until their disk takes writes. */
const followed = new Set<string>()
const followers = new Set<() => void>()

/** The disks that refuse writes now. A disk leaves the list by itself once it takes them again. */
export const refusingDisks = {
  get: (): readonly RefusingDisk[] => Array.from(refusing, ([folder, why]) => ({ folder, why })),
  /** Calls back after each change. Returns a function that ends this. */
  follow: (follower: () => void): (() => void) => {
    const own = () => follower()
    followers.add(own)
    return () => void followers.delete(own)
  },
}

/**
 * Call this when a write has failed. `folder` holds everything that is written together, such as a workspace's data folder. Returns why its
 * disk refused, and then tries the disk until it takes writes again. Undefined if the disk isn't the reason.
 */
export function noteRefusal(folder: string, error: unknown): DiskRefusal | undefined {
  const why = diskRefusalOf(error)
  if (why) tellRefusal(folder, why)
  return why
}

export function tellRefusal(folder: string, why: DiskRefusal): void {
  set(folder, why)
  void followDisk(folder)
}

/**
 * Call this when a write begins, and the returned function when it has ended. A disk that gives no answer fails no write either, so after a
 * while it is asked.
 */
export function doubtLater(folder: string): () => void {
  const doubt = setTimeout(() => void followDisk(folder), ANSWERS_WITHIN_MS).unref()
  return () => clearTimeout(doubt)
}

/** Resolves once the disk takes what is written in this folder, or when the signal aborts. */
export async function untilTaken(folder: string, signal?: AbortSignal): Promise<void> {
  const taken = Promise.withResolvers<void>()
  const look = () => {
    if (!refusing.has(folder)) taken.resolve()
  }
  const stop = refusingDisks.follow(look)
  look()
  await (signal ? untilAborted(taken.promise, signal, () => {}) : taken.promise)
  stop()
}

function set(folder: string, why: DiskRefusal | undefined) {
  if (refusing.get(folder) === why) return
  if (why) refusing.set(folder, why)
  else refusing.delete(folder)
  for (const follower of Array.from(followers)) follower()
}

async function followDisk(folder: string) {
  if (followed.has(folder)) return
  followed.add(folder)
  for (let why: DiskRefusal | undefined = 'full'; why;) {
    await pause(LOOK_AGAIN_MS, undefined, { ref: false })
    const trial = tryDisk(folder)
    // A disk that doesn't answer isn't asked again before it does: each question would block another thread.
    why = await withinTimeout(trial, ANSWERS_WITHIN_MS, () => {
      set(folder, 'silent')
      return trial
    })
    // Whoever hears that it takes writes again may be refused at once.
    if (!why) followed.delete(folder)
    set(folder, why)
  }
}

async function tryDisk(folder: string): Promise<DiskRefusal | undefined> {
  const file = path.join(folder, TRIAL_NAME)
  try {
    if (!(await hasRoom(folder))) return 'full'
    await writeFile(file, 'x', { flush: true, mode: 0o600 })
    await rm(file)
    return undefined
  } catch (error) {
    return diskRefusalOf(error) ?? 'failing'
  }
}

/** Whether this much can be written to a folder, as far as its disk says. */
export const hasRoom = async (folder: string, bytes = 0): Promise<boolean> =>
  ((await askFreeBytes(folder)) ?? Infinity) >= LEFT_FREE_BYTES + bytes
