// The pictures in feedback, for as long as it is kept. They are too large to be written again with every letter, so each is a file of its own
// in the browser's storage, in the folder of its draft.

import type { AttachedImage } from './draft.ts'
import { readDataUrl } from './images.ts'

/** What is stored with the words. */
export type KeptPicture = Pick<AttachedImage, 'capture' | 'id' | 'name'> & { type: string }

const FOLDER = 'feedback'

const foldersOfDrafts = async () => (await navigator.storage.getDirectory()).getDirectoryHandle(FOLDER, { create: true })

/** Changes are made one after the other, since the person may discard feedback and undo that at once. */
let lastChange: Promise<unknown> = Promise.resolve()
function inTurn(change: () => Promise<void>): Promise<void> {
  const done = lastChange.then(change)
  lastChange = done.catch(() => {})
  return done
}

/** Writes the pictures that aren't stored yet, and deletes those that were taken out. Fails if the disk is full. */
export const keepPictures = (draftId: string, images: readonly AttachedImage[]): Promise<void> =>
  inTurn(async () => {
    const folder = await (await foldersOfDrafts()).getDirectoryHandle(draftId, { create: true })
    const stored = new Set(await Array.fromAsync(folder.keys()))
    for (const id of stored) if (!images.some((image) => image.id === id)) await folder.removeEntry(id)
    for (const { file, id } of images) {
      if (stored.has(id)) continue
      const writing = await (await folder.getFileHandle(id, { create: true })).createWritable()
      await writing.write(file)
      await writing.close()
    }
  })

export const forgetPictures = (draftId: string): Promise<void> =>
  inTurn(async () => (await foldersOfDrafts()).removeEntry(draftId, { recursive: true }))

/** Leaves out those that can't be read. */
export async function readPictures(draftId: string, kept: readonly KeptPicture[]): Promise<AttachedImage[]> {
  const read = await Promise.allSettled(
    kept.map(async ({ capture, id, name, type }) => {
      const folder = await (await foldersOfDrafts()).getDirectoryHandle(draftId)
      const stored = await (await folder.getFileHandle(id)).getFile()
      // The app may have ended while the file was being written.
      if (!stored.size) throw new Error('The picture wasn’t stored')
      const file = new File([await stored.arrayBuffer()], name, { type })
      return { id, name, size: file.size, file, src: await readDataUrl(file), ...(capture && { capture }) }
    }),
  )
  return read.flatMap((each) => (each.status === 'fulfilled' ? [each.value] : []))
}
