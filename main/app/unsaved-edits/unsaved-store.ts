import { readdirSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { partsOfKeptName, UnsavedEditsSchema, type KeptEdits } from '../../../src/shared/unsaved-edits.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'

type UnsavedStoreOptions = {
  folder: string
  /** After this time, edits that couldn't be written are tried again. */
  retryAfterMs?: number
}

export type UnsavedStore = ReturnType<typeof createUnsavedStore>

const RETRY_AFTER_MS = 5000

/**
 * Keeps edits that neither their file nor the browser's storage accepts, usually because a disk is full. They are written from the room that
 * the app keeps back. If even that is used up, they last as long as the app runs, and are written once there is room.
 */
export function createUnsavedStore({ folder, retryAfterMs = RETRY_AFTER_MS }: UnsavedStoreOptions) {
  const kept = new Map(readAll(folder).map((edits) => [edits.id, edits]))
  const followers = new Set<() => void>()
  /** The ids whose files aren't up to date. */
  const unwritten = new Set<string>()
  let retry: NodeJS.Timeout | undefined

  function write(id: string) {
    const edits = kept.get(id)
    const file = path.join(folder, `${id}.json`)
    try {
      if (edits) writeWholeFile(file, JSON.stringify(edits))
      else rmSync(file, { force: true })
      unwritten.delete(id)
    } catch {
      unwritten.add(id)
      retry ??= setTimeout(writeAgain, retryAfterMs).unref()
    }
  }
  function writeAgain() {
    retry = undefined
    Array.from(unwritten).forEach(write)
  }
  function changed(id: string) {
    write(id)
    for (const follower of Array.from(followers)) follower()
  }

  return {
    /** Replaces what is kept with this id. The base needn't be given again while it has the same version. */
    keep(edits: KeptEdits) {
      const before = kept.get(edits.id)
      const base = edits.base ?? (before?.baseVersion === edits.baseVersion ? before.base : undefined)
      kept.set(edits.id, { ...edits, base })
      changed(edits.id)
    },
    forget(id: string) {
      if (kept.delete(id)) changed(id)
    },
    get: (id: string): KeptEdits | undefined => kept.get(id),
    /** The edits that are kept under a name. */
    idsOf: (name: string): string[] => Array.from(kept.values()).flatMap(({ hostPath, id }) => (hostPath === name ? id : [])),
    /** The edits that can be saved without their editor. */
    savable: (): string[] => Array.from(kept.values()).flatMap(({ content, id }) => (content === undefined ? [] : id)),
    /** Whether edits exist only in memory. */
    hasUnwritten: (): boolean => Array.from(unwritten).some((id) => kept.has(id)),
    /** The paths of all files with such edits. */
    files: (): string[] => Array.from(new Set(kept.values().map(({ hostPath }) => partsOfKeptName(hostPath).path))),
    /** Gives edits the new paths of their files. */
    moved(where: (path: string) => string) {
      for (const edits of Array.from(kept.values())) {
        const { kind, path: file } = partsOfKeptName(edits.hostPath)
        const hostPath = kind + where(file)
        if (hostPath === edits.hostPath) continue
        kept.set(edits.id, { ...edits, hostPath })
        changed(edits.id)
      }
    },
    /** Calls back after each change. Returns a function that ends this. */
    follow(follower: () => void): () => void {
      const own = () => follower()
      followers.add(own)
      return () => void followers.delete(own)
    },
  }
}

function readAll(folder: string): KeptEdits[] {
  let names: string[]
  try {
    names = readdirSync(folder)
  } catch {
    // Nothing was ever kept.
    return []
  }
  return names.filter((name) => !name.startsWith('.') && name.endsWith('.json')).flatMap((name) => readKept(path.join(folder, name)) ?? [])
}

function readKept(file: string): KeptEdits | undefined {
  try {
    return UnsavedEditsSchema.safeParse(jsonOf(readFileSync(file, 'utf8'))).data
  } catch {
    // The disk can't read this one. The others must still be found.
    return undefined
  }
}
