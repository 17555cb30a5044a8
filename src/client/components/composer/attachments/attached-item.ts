import { nameOfPath } from '../../../../shared/host-path.ts'
import type { SentFile, Submit } from '../../transcript/contexts.ts'

type FileItem = {
  type: 'file'
  id: string
  name: string
  /** This and the size are not known of a file that a draft brings back. */
  mimeType?: string
  size?: number
  /** A data address of a picture that is small enough to show. */
  url?: string
}
/** What a composer shows attached: by its place on this computer, or with its bytes in Base64 where it has none. */
export type AttachedItem =
  | (FileItem & { path: string })
  | (FileItem & { content: string; pastedText?: string })
  | { type: 'folder'; id: string; path: string }

export const pathOf = (item: AttachedItem): string | undefined => ('path' in item ? item.path : undefined)

export const isSameItem = (a: AttachedItem, b: AttachedItem): boolean =>
  a.id === b.id || (pathOf(a) !== undefined && pathOf(a) === pathOf(b))

/** What changes among the attachments from outside the composer. */
export type ItemsChange = {
  added: readonly AttachedItem[]
  /** Ids or paths. */
  gone: readonly string[]
  /** An item whose path it refuses leaves. */
  keep?: (path: string) => boolean
}

/** The attachments after a change, and the very same list when nothing differs. */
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

/** What a send hands over. Without words, a sentence says what was attached. */
export function submitOf(words: string, items: readonly AttachedItem[], modelURI: string): Submit {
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
  // Where the file is sent by its place, its name is the one that it has there.
  return { filename: nameOfPath(item.path) || name, mimeType, size, path: item.path }
}
