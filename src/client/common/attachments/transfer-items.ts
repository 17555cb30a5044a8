import type { GetFilePath } from './read-file.ts'

/** The files and folders of a paste or a drop. They must be sorted during the event, but their paths can be looked up later. */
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

/** The names that browsers give to a clipboard picture without a file. */
const CLIPBOARD_PICTURE = /^image\.(?:png|jpe?g|gif|bmp|tiff?)$/

/** Whether a pasted item is attached as a file. Office programs add a picture of the copied text, but the person means the text. */
export function shouldAttachClipboardItem(item: DataTransferItem, hasText: boolean): boolean {
  if (item.kind !== 'file') return false
  return !(hasText && item.type.startsWith('image/') && CLIPBOARD_PICTURE.test(item.getAsFile()?.name ?? ''))
}

/** The paths of folders that have one, in order. */
export async function folderPaths(folders: readonly File[], getFilePath: GetFilePath): Promise<string[]> {
  const paths = await Promise.all(folders.map((folder) => getFilePath(folder).catch(() => '')))
  return paths.filter((path) => path.trim() !== '')
}
