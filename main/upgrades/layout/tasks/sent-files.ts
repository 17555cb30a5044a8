import { lstatSync } from 'node:fs'
import path from 'node:path'
import { CHAT_FOLDER_NAMES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { entryExists, readEntries } from '../../entries.ts'
import { LEGACY_ATTACHMENT_DIR_NAMES } from '../../old-names.ts'

const OLD_FOLDERS: ReadonlySet<string> = new Set(LEGACY_ATTACHMENT_DIR_NAMES)

type SentFile = { filePath: string; size: number }

/** Returns a function that updates the paths of a task's sent files, whose several folders were merged into one. */
export const sentFilesIn = (task: string) => {
  const folder = path.join(task, CHAT_FOLDER_NAMES.attachments)
  let entries: string[] | undefined
  return (file: unknown): unknown => {
    if (!isSentFile(file)) return file
    const [first, ...rest] = path.posix.normalize(file.filePath.replaceAll('\\', '/')).split('/')
    if (!OLD_FOLDERS.has(first) || !rest.length || entryExists(path.join(task, first, ...rest))) return file
    // If two files had the same name, the second one now has a number. Their sizes tell them apart.
    const { ext, name } = path.parse(rest[0])
    const names = (entries ??= readEntries(folder)).filter((entry) => {
      const of = path.parse(entry)
      return entry === rest[0] || (of.ext === ext && /^ \d+$/.test(of.name.slice(name.length)) && of.name.startsWith(name))
    })
    const found = names.toSorted().find((entry) => rest.length === 1 && sizeOf(path.join(folder, entry)) === file.size) ?? rest[0]
    return { ...file, filePath: ['.', CHAT_FOLDER_NAMES.attachments, found, ...rest.slice(1)].join('/') }
  }
}

const isSentFile = (file: unknown): file is SentFile =>
  typeof file === 'object' && file !== null && 'filePath' in file && typeof file.filePath === 'string'

const sizeOf = (place: string) => lstatSync(place, { throwIfNoEntry: false })?.size
