import { ulid } from 'ulid'
import { toast } from '../../kit/ui/toast/index.ts'
import type { AttachedItem } from './attached-item.ts'

/** Larger pictures are attached without a preview. */
const MAX_FILE_PREVIEW_SIZE = 10 * 1024 * 1024
/** Longer text is easier to handle as a file. */
export const MAX_PASTE_TEXT_LENGTH = 8000

/** Folders where other programs put temporary files for a drag or a paste. Such a file may be gone by the time the agent reads it. */
const BORROWED =
  /^(?:\/private)?\/var\/folders\/.+\/(?:T|TemporaryItems)\/|^\/(?:var\/)?tmp\/|^\/run\/user\/\d+\/|\\AppData\\Local\\Temp\\/i
export const isBorrowedPath = (path: string): boolean => BORROWED.test(path)

export type GetFilePath = (file: File) => Promise<string>
export type OpenPaths = (paths: readonly string[]) => Promise<string[]>

/** A file without a lasting path whose content hasn't been read yet. It may be too large for a text. */
export type UnreadFile = {
  type: 'file'
  id: string
  name: string
  size: number
  mimeType: string
  data: Blob
  /** Where it is for the moment. */
  borrowedPath?: string
}

/**
 * Makes an attachment of a file. A file with a lasting path is attached by that path, without reading it. Returns undefined after telling
 * the person if the file can't be attached. `open` filters out paths that the person may not open.
 */
export async function readFile(file: File, getFilePath: GetFilePath, open: OpenPaths): Promise<AttachedItem | UnreadFile | undefined> {
  const { name, size, type: mimeType } = file
  const hasPreview = size <= MAX_FILE_PREVIEW_SIZE && mimeType.startsWith('image/')
  try {
    const path = await getFilePath(file)
    const isUsable = path.trim() !== '' && !isBorrowedPath(path)
    if (isUsable && !(await open([path])).length) return undefined
    const common = { type: 'file', id: ulid(), name, size, mimeType: mimeType || 'application/octet-stream' } as const
    if (isUsable && !hasPreview) return { ...common, path }
    if (!hasPreview) return { ...common, data: file, ...(path.trim() !== '' && { borrowedPath: path }) }
    const url = await dataAddressOf(file)
    return isUsable ? { ...common, path, url } : { ...common, content: base64In(url), url }
  } catch (cause) {
    sayNotAttached(name, cause)
    return undefined
  }
}

/** Reads the whole content of a file that can't be written to a draft's folder. */
export async function withContent({ borrowedPath: _leftThere, data, ...file }: UnreadFile): Promise<AttachedItem | undefined> {
  try {
    return { ...file, content: await base64Of(data) }
  } catch (cause) {
    sayNotAttached(file.name, cause)
    return undefined
  }
}

const sayNotAttached = (name: string, cause: unknown) => toast.error(`Couldn’t attach “${name}”`, { cause })

export const base64Of = async (data: Blob): Promise<string> => (data.size ? base64In(await dataAddressOf(data)) : '')
const base64In = (address: string) => address.slice(address.indexOf(',') + 1)

function dataAddressOf(data: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.addEventListener('load', () => {
      const address = reader.result as string
      // If the text would be too long, Chromium returns an empty one, without an error.
      if (address) resolve(address)
      else reject(new Error('The file is too large to be read at once'))
    })
    reader.addEventListener('error', () => reject(reader.error ?? new Error('The file could not be read')))
    reader.readAsDataURL(data)
  })
}

/** Counts without splitting the text, because a log can have millions of lines. */
function linesOf(text: string): number {
  let lines = 1
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) lines++
  return lines
}

/** Turns a long pasted text into a file. */
export function pastedTextItem(text: string): AttachedItem {
  const bytes = new TextEncoder().encode(text)
  return {
    type: 'file',
    id: ulid(),
    name: `pasted-text-${linesOf(text)}-lines.txt`,
    mimeType: 'text/plain',
    size: bytes.length,
    content: bytes.toBase64(),
    pastedText: text,
  }
}
