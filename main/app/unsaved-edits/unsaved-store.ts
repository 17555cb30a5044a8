import { hash } from 'node:crypto'
import { readdirSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { z } from 'zod'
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
 * the app keeps back. If even that is used up, they last as long as the app runs, and are written once there is room. The text to which they
 * were made can be large and stays the same while the person writes, so it has a file of its own.
 */
export function createUnsavedStore({ folder, retryAfterMs = RETRY_AFTER_MS }: UnsavedStoreOptions) {
  const kept = new Map(readAll(folder).map((edits) => [edits.id, edits]))
  /** The names of the files that hold such texts. */
  const bases = new Set(namesIn(folder).filter((name) => name.endsWith(BASE)))
  const followers = new Set<() => void>()
  /** The ids whose files aren't up to date. */
  const unwritten = new Set<string>()
  let retry: NodeJS.Timeout | undefined

  function write(id: string, isAgain = false) {
    const edits = kept.get(id)
    const file = path.join(folder, `${id}.json`)
    const base = edits?.base === undefined ? undefined : baseNameOf(edits)
    try {
      // First, because the edits are small enough for the last room, and their file mostly still has the text.
      if (edits) writeWholeFile(file, JSON.stringify({ ...edits, base: undefined }))
      else rmSync(file, { force: true })
      if (base !== undefined && !bases.has(base)) {
        // A text for which there was no room just now isn't tried again at every letter.
        if (unwritten.has(id) && !isAgain) return
        writeWholeFile(path.join(folder, base), JSON.stringify(edits?.base))
        bases.add(base)
      }
      for (const earlier of Array.from(bases)) {
        if (earlier === base || !earlier.startsWith(id)) continue
        rmSync(path.join(folder, earlier), { force: true })
        bases.delete(earlier)
      }
      unwritten.delete(id)
    } catch {
      unwritten.add(id)
      retry ??= setTimeout(writeAgain, retryAfterMs).unref()
    }
  }
  function writeAgain() {
    retry = undefined
    for (const id of Array.from(unwritten)) write(id, true)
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
  return namesIn(folder)
    .filter((name) => name.endsWith('.json'))
    .flatMap((name) => readKept(path.join(folder, name)) ?? [])
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder).filter((name) => !name.startsWith('.'))
  } catch {
    // Nothing was ever kept.
    return []
  }
}

function readKept(file: string): KeptEdits | undefined {
  const edits = UnsavedEditsSchema.safeParse(readJson(file)).data
  // Edits without a text to which they were made have no such file.
  return edits && { ...edits, base: edits.base ?? z.string().safeParse(readJson(path.join(path.dirname(file), baseNameOf(edits)))).data }
}

function readJson(file: string): unknown {
  try {
    return jsonOf(readFileSync(file, 'utf8'))
  } catch {
    // It isn't there, or the disk can't read it. The others must still be found.
    return undefined
  }
}

/** Named by the version, so that neither text is ever taken for the other one. */
const baseNameOf = ({ baseVersion, id }: KeptEdits) => `${id}.${hash('sha256', baseVersion).slice(0, 16)}${BASE}`
const BASE = '.base'
