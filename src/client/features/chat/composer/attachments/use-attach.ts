import { useContext } from 'react'
import { ulid } from 'ulid'
import { api } from '../../../../common/base/bridge-api.ts'
import { captureException } from '../../../../common/base/capture.ts'
import { displayLocale } from '../../../../kit/tools/display-locale.ts'
import { reasonOf } from '../../../../common/base/rpc/reason-of.ts'
import { toast } from '../../../../kit/ui/toast/index.ts'
import type { ComposerBox } from '../composer-box.ts'
import type { Pasting } from '../prompt-editor.tsx'
import { ComposerServicesContext } from '../composer-services.ts'
import { folderLabel, nameOfPath } from '../../../../../shared/host-path.ts'
import { pathOf, type AttachedItem } from '../../../../common/attachments/attached-item.ts'
import type { LooseFile } from './draft-folder.ts'
import type { Parcel } from './parcel.ts'
import {
  MAX_PASTE_TEXT_LENGTH,
  pastedTextItem,
  readFile,
  withContent,
  type GetFilePath,
  type OpenPaths,
  type UnreadFile,
} from '../../../../common/attachments/read-file.ts'
import { withoutClosed } from './without-closed.ts'
import { folderPaths, shouldAttachClipboardItem, splitTransferItems } from '../../../../common/attachments/transfer-items.ts'

type Attaching = {
  box: Pick<ComposerBox, 'isBeingWritten' | 'parcel'>
  insertText: (text: string) => void
  onLooseFile?: (file: LooseFile) => Promise<string | undefined>
  onFolders?: (paths: string[]) => void
}

const getFilePath: GetFilePath = async (file) => (await api?.getFilePath(file)) ?? ''

/** All the ways to attach files and folders in a composer. */
export function useAttach({ box, insertText, onFolders, onLooseFile }: Attaching) {
  const { chooseFolder, closedPaths } = useContext(ComposerServicesContext)

  const open: OpenPaths = async (paths) => (closedPaths ? withoutClosed(paths, closedPaths) : Array.from(paths))

  /**
   * Adds a file once it has been read. Content without a path is stored in the draft's folder, unless another message is being sent from
   * there.
   */
  const take = (read: Promise<AttachedItem | UnreadFile | undefined>) => {
    const parcel = box.parcel()
    const placed = async () => {
      const item = await read
      const its = item && (box.isBeingWritten(parcel) ? await place(item) : item)
      const whole = its && 'data' in its ? await withContent(its) : its
      return whole && [whole]
    }
    parcel.read(placed())
  }
  const place = async <Item extends AttachedItem | UnreadFile>(item: Item): Promise<Item | AttachedItem> => {
    if (!('content' in item || 'data' in item)) return item
    const path = await onLooseFile?.(item)
    if (path === undefined) return item
    const { id, mimeType, name, size, url } = { url: undefined, ...item }
    return { type: 'file', id, mimeType, name, path, size, ...(url !== undefined && { url }) }
  }
  const files = (given: readonly File[]) => {
    for (const file of given) take(readFile(file, getFilePath, open))
  }

  /** Adds folders, even before their paths are known. They belong to the message that is being written now. */
  const folders = (given: Promise<readonly string[]>) => {
    const asked = given.then(open)
    if (onFolders) return void asked.then((paths) => paths.length && onFolders(Array.from(paths)))
    const parcel = box.parcel()
    parcel.read(asked.then((paths) => newFolders(paths, parcel)))
  }

  const longText = (text: string): boolean => {
    if (text.length <= MAX_PASTE_TEXT_LENGTH) return false
    take(Promise.resolve(pastedTextItem(text)))
    toast.info(`Attached your long text (${text.length.toLocaleString(displayLocale)} characters) as a file`)
    return true
  }

  return {
    files,
    folders,

    rows: (given: { files: readonly string[]; folders: readonly string[] }) => {
      const parcel = box.parcel()
      const attached = new Set(parcel.items().map(pathOf))
      const fresh = given.files.filter((path) => !attached.has(path))
      const items = open(fresh).then((paths) => paths.map((path) => ({ type: 'file' as const, id: ulid(), name: nameOfPath(path), path })))
      if (fresh.length) parcel.read(items)
      if (given.folders.length) folders(Promise.resolve(given.folders))
    },

    /** Stores the attachments of a message that couldn't be sent in the draft again, as if they had just been pasted. */
    async takeBack(items: readonly AttachedItem[]) {
      const parcel = box.parcel()
      const placed = new Map(await Promise.all(items.map(async (item) => [item, await place(item)] as const)))
      parcel.change((now) => now.map((item) => placed.get(item) ?? item))
    },

    async chooseFolder() {
      try {
        const path = await chooseFolder?.()
        if (path !== undefined) folders(Promise.resolve([path]))
      } catch (cause) {
        toast.error('Couldn’t open the folder picker', { cause, description: reasonOf(cause) || undefined })
      }
    },

    /** Sees a paste before the editor does. The clipboard's types are enough to decide whether to take it, and the paths come later. */
    paste: (event: Pasting): boolean => {
      const { clipboardData } = event
      if (!clipboardData) return false
      const text = clipboardData.getData('text/plain')
      const hasText = text.trim() !== ''
      const pasted = splitTransferItems(clipboardData.items, (item) => shouldAttachClipboardItem(item, hasText))
      if (!pasted.files.length && !pasted.folders.length) {
        const isTaken = longText(text)
        if (isTaken) event.preventDefault()
        return isTaken
      }
      event.preventDefault()
      files(pasted.files)
      if (pasted.folders.length) {
        const asked = folderPaths(pasted.folders, getFilePath)
        folders(asked)
        void asked.then((paths) => {
          if (paths.length) return
          captureException(new Error('Could not get folder paths from pasted items'))
          // No files were left, so paste the text that came with them.
          if (!pasted.files.length && hasText && !longText(text)) insertText(text)
        })
      }
      return true
    },
  }
}

/** Turns folders into items, and tells the person which of them are already attached. */
function newFolders(paths: readonly string[], parcel: Parcel): AttachedItem[] {
  const attached = new Set(parcel.items().flatMap((item) => (item.type === 'folder' ? item.path : [])))
  const labels = paths.filter((path) => attached.has(path)).map((path) => folderLabel(path))
  if (labels.length === 1) toast.info(`“${labels[0]}” is already added`)
  else if (labels.length) toast.info('Some folders are already added', { description: `${labels.join(', ')} are already attached.` })
  return paths.filter((path) => !attached.has(path)).map((path) => ({ type: 'folder', id: ulid(), path }))
}
