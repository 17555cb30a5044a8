import { nameOfPath } from '../../../shared/host-path.ts'
import type { SentFile, Submit } from '../chats/contexts.ts'

type Item = {
  id: string
  /** Why a message couldn't take it along, in words that follow its name. */
  notTaken?: string
}
type FileItem = Item & {
  type: 'file'
  name: string
  /** The type and the size are unknown for a file restored from a draft. */
  mimeType?: string
  size?: number
  /** A data URL, if the picture is small enough to show. */
  url?: string
}
/** Something attached to a message. It is known by its path, or holds its content in Base64 if it has none. */
export type AttachedItem =
  | (FileItem & { path: string })
  | (FileItem & { content: string; pastedText?: string })
  | (Item & { type: 'folder'; path: string })

export const pathOf = (item: AttachedItem): string | undefined => ('path' in item ? item.path : undefined)

export const isSameItem = (a: AttachedItem, b: AttachedItem): boolean =>
  a.id === b.id || (pathOf(a) !== undefined && pathOf(a) === pathOf(b))

/** A change to the attachments that comes from outside the composer. */
export type ItemsChange = {
  added: readonly AttachedItem[]
  /** Ids or paths. */
  gone: readonly string[]
  /** Removes the items whose path it returns false for. */
  keep?: (path: string) => boolean
}

/** Applies a change to the attachments. Returns the same array if nothing differs. */
export function mergeItems(items: readonly AttachedItem[], { added, gone, keep }: ItemsChange): readonly AttachedItem[] {
  const left = items.filter((item) => {
    const path = pathOf(item)
    return !gone.includes(item.id) && (path === undefined || (!gone.includes(path) && keep?.(path) !== false))
  })
  const next = [...left]
  for (const item of added) {
    if (!next.some((each) => isSameItem(each, item))) next.push(item)
  }
  return next.length === items.length && next.every((item, index) => item === items[index]) ? items : next
}

/** What the composer submits. If there are no words, a sentence names the attachments. */
export function submissionOf(words: string, items: readonly AttachedItem[], modelURI: string): Submit {
  const files = items.flatMap((item) => (item.type === 'file' ? sentFileOf(item) : []))
  const folders = items.flatMap((item) => (item.type === 'folder' ? { path: item.path } : []))
  const prompt = words.trim() || (items.length ? requestFor(files.length, folders.length) : '')
  return { prompt, modelURI, ...(files.length && { files }), ...(folders.length && { folders }) }
}

function requestFor(files: number, folders: number): string {
  const counted = (count: number, what: string) => (count ? [`${count} ${what}${count === 1 ? '' : 's'}`] : [])
  return `Review the ${[...counted(files, 'added file'), ...counted(folders, 'attached folder')].join(' and ')} to help with this request.`
}

function sentFileOf(item: Extract<AttachedItem, { type: 'file' }>): SentFile {
  const { mimeType, name, size } = item
  if ('content' in item) return { filename: name, mimeType, size, content: item.content }
  // A file sent by its path keeps the name that it has there.
  return { filename: nameOfPath(item.path) || name, mimeType, size, path: item.path }
}
