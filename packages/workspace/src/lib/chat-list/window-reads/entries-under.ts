import { readdirSync, type Dirent } from 'node:fs'
import path from 'node:path'

/** Every file and folder below a folder. Each folder comes after its contents. Links count as files, whatever they lead to. */
export function entriesUnder(dir: string): { files: string[]; folders: string[] } {
  const files: string[] = []
  const folders: string[] = []
  const walk = (folder: string) => {
    for (const entry of entriesIn(folder)) {
      const place = path.join(folder, entry.name)
      if (entry.isDirectory()) {
        walk(place)
        folders.push(place)
      } else files.push(place)
    }
  }
  walk(dir)
  return { files, folders }
}

function entriesIn(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}
