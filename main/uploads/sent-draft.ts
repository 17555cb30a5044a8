import { lstatSync } from 'node:fs'
import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { rmSync, readdir, rmdir } from '../base/files/own-data.ts'
import { isArrivingName } from '../draft-files/arriving.ts'
import { readDraftFile } from '../draft-files/draft-file.ts'
import { draftFilesIn, draftFolderItems, pastedIntoOthers } from '../draft-files/draft-folders.ts'
import type { SentFolder, UploadedFile } from './uploads.ts'

/** An item in a draft's folder that is about to be copied, with the stamps of its files before the copy. */
type SentItem = { path: string; stamps: ReadonlyMap<string, string> }
type WithDraft = { files: UploadedFile[]; folders: SentFolder[]; sent: SentItem[] }

/**
 * Returns what to send with a message, including everything else in its draft's folder. `sent` lists what can be removed from there once
 * the message has it.
 */
export async function withDraftFolder(given: {
  files?: readonly UploadedFile[]
  folders?: readonly SentFolder[]
  /** The id of the draft. */
  fromDraft?: string
  /** Set if another device asked to send the draft. Files that a sync service is still bringing then stay in the folder. */
  fromElsewhere?: true
  rootDir: string
}): Promise<WithDraft> {
  const files = Array.from(given.files ?? [])
  const folders = Array.from(given.folders ?? [])
  const { fromDraft, fromElsewhere = false, rootDir } = given
  if (fromDraft === undefined) return { files, folders, sent: [] }
  const named = new Set([...files.flatMap((file) => ('path' in file ? [file.path] : [])), ...folders.map((folder) => folder.path)])
  const sent = new Set<string>()
  for (const { dir, file } of draftFilesIn(rootDir)) {
    const draft = readDraftFile(file)
    if (draft?.id !== fromDraft) continue
    const others = pastedIntoOthers(dir, fromDraft, rootDir)
    for (const item of draftFolderItems(dir, draft, rootDir)) {
      if (fromElsewhere && isArrivingName(path.basename(item.path))) continue
      if (!others.has(item.path)) sent.add(item.path)
      if (named.has(item.path)) continue
      named.add(item.path)
      if (item.kind === 'folder') folders.push({ path: item.path })
      else files.push({ filename: path.basename(item.path), path: item.path })
    }
  }
  const items = Array.from(sent, async (place) => ({ path: place, stamps: new Map(await stampsBelow(place)) }))
  return { files, folders, sent: await Promise.all(items) }
}

type Removed = {
  /** Files that were moved to the trash instead, because they changed while being copied and the message may lack the latest version. */
  changed: string[]
  /** Items that couldn't be removed. */
  left: string[]
}

/**
 * Removes sent items from the draft's folder, since the chat has copies. Files that changed after copying had started are moved to the
 * trash instead.
 */
export async function removeSentFromDraft(sent: readonly SentItem[], trash: (place: string) => Promise<void>): Promise<Removed> {
  const removed: Removed = { changed: [], left: [] }
  for (const { path: item, stamps } of sent) {
    try {
      const changed = await removeUnchanged(item, stamps)
      if (!changed.length) continue
      await trash(item)
      removed.changed.push(...changed)
    } catch {
      // The trash refused the item, or another program has it open. It stays, and the caller reports it.
      removed.left.push(item)
    }
  }
  return removed
}

/**
 * Removes everything that is unchanged since it was copied. Returns the files that have changed, which stay together with their folders.
 */
async function removeUnchanged(place: string, stamps: SentItem['stamps']): Promise<string[]> {
  const names = await namesIn(place)
  if (names) {
    const changed: string[] = []
    for (const name of names) changed.push(...(await removeUnchanged(path.join(place, name), stamps)))
    if (!changed.length) await rmdir(place)
    return changed
  }
  // Synchronous, so that the file can't be saved between the check and its deletion.
  const stamp = stampOf(place)
  if (stamp === undefined) return []
  if (stamp !== stamps.get(place)) return [place]
  rmSync(place)
  return []
}

async function stampsBelow(place: string): Promise<[string, string][]> {
  const names = await namesIn(place)
  if (names) return (await Promise.all(names.map((name) => stampsBelow(path.join(place, name))))).flat()
  const stamp = stampOf(place)
  return stamp === undefined ? [] : [[place, stamp]]
}

/** Returns nothing if this isn't a folder or is gone. */
async function namesIn(place: string): Promise<string[] | undefined> {
  try {
    return (await lstat(place)).isDirectory() ? await readdir(place) : undefined
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined
    throw error
  }
}

/** Identifies a version of a file. Changes whenever the file is written or replaced. */
function stampOf(file: string): string | undefined {
  const found = lstatSync(file, { bigint: true, throwIfNoEntry: false })
  return found && [found.ino, found.size, found.mtimeNs, found.ctimeNs].join()
}
