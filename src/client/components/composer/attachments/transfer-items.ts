import type { GetFilePath } from './read-file.ts'

/** What a paste or a drop carries, told apart while its event lasts: paths are asked for later. */
type Transferred = { files: File[]; folders: File[] }

export function splitTransferItems(
  items: Iterable<DataTransferItem>,
  takes: (item: DataTransferItem) => boolean = () => true,
): Transferred {
  const transferred: Transferred = { files: [], folders: [] }
  for (const item of Array.from(items)) {
    const file = item.kind === 'file' ? item.getAsFile() : null
    if (!file) continue
    if (item.webkitGetAsEntry()?.isDirectory) transferred.folders.push(file)
    else if (takes(item)) transferred.files.push(file)
  }
  return transferred
}

/** What a browser calls a picture on the clipboard that has no file behind it. */
const CLIPBOARD_PICTURE = /^image\.(?:png|jpe?g|gif|bmp|tiff?)$/

/** Whether a paste attaches an item as a file. Office programs add a picture of the words that they copy: the words are meant. */
export function shouldAttachClipboardItem(item: DataTransferItem, hasText: boolean): boolean {
  if (item.kind !== 'file') return false
  return !(hasText && item.type.startsWith('image/') && CLIPBOARD_PICTURE.test(item.getAsFile()?.name ?? ''))
}

/** The paths of folders that have one, in order. */
export async function folderPaths(folders: readonly File[], getFilePath: GetFilePath): Promise<string[]> {
  const paths = await Promise.all(folders.map((folder) => getFilePath(folder).catch(() => '')))
  return paths.filter((path) => path.trim() !== '')
}
