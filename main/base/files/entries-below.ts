import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import path from 'node:path'

/** All that is in a folder and its subfolders. If one of these disappears meanwhile or can't be read, the others still count. */
export async function entriesBelow(folder: string): Promise<Dirent[]> {
  const all = await entriesIn(folder)
  // The list grows during the loop.
  for (const entry of all) {
    if (!entry.isDirectory()) continue
    for (const inside of await entriesIn(path.join(entry.parentPath, entry.name))) all.push(inside)
  }
  return all
}

const entriesIn = (folder: string): Promise<Dirent[]> => readdir(folder, { withFileTypes: true }).catch(() => [])
