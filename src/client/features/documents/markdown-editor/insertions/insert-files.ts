import type { EditorView } from '@milkdown/kit/prose/view'
import { api } from '../../../../common/base/bridge-api.ts'
import { getFileType } from '../../../../common/file-visuals/file-kinds.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { base64Of } from '../../../../common/attachments/read-file.ts'
import { nameOfPath } from '../../../../../shared/host-path.ts'
import { keepPlace } from '../kept-places.ts'
import { hrefOfPath } from './document-links.ts'
import { nodesFor, pastedName, putInline, type PlacedFile } from './placed-files.ts'

/**
 * Puts files beside the document and links them at the current selection, even if that has moved by the time they are there. Files can be
 * given by their path. If some can't be placed, rejects after inserting the others.
 */
export async function insertFiles(
  view: EditorView,
  folder: string,
  files: readonly (File | string)[],
  { from, to }: { from: number; to: number } = view.state.selection,
): Promise<void> {
  const place = keepPlace(view, from, to)
  const outcomes = await Promise.allSettled(files.map((file) => placeFile(folder, file)))
  const placed = outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' ? [outcome.value] : []))
  if (!view.isDestroyed) {
    // If the selected text has been deleted meanwhile, use the caret instead.
    const range = place.now() ?? view.state.selection
    place.release()
    const { schema, tr } = view.state
    if (placed.length) {
      view.dispatch(putInline(tr, range, nodesFor(schema, placed)).scrollIntoView())
      view.focus()
    }
  }
  const failed = outcomes.find((outcome) => outcome.status === 'rejected')
  if (failed) throw failed.reason
}

export async function placeFile(folder: string, file: File | string): Promise<PlacedFile> {
  if (typeof file === 'string') return placedFile(folder, await rpcClient.files.addFile.call({ folder, from: file }))
  const image = file.type.startsWith('image/')
  const from = (await api?.getFilePath(file).catch(() => '')) ?? ''
  const name = image || !file.name ? pastedName(file.type) : file.name
  return placedFile(
    folder,
    await rpcClient.files.addFile.call(from ? { folder, from } : { folder, name, content: await base64Of(file) }),
    image,
  )
}

function placedFile(folder: string, { path }: { path: string }, image = getFileType({ filename: path }) === 'image'): PlacedFile {
  return { image, name: nameOfPath(path), src: hrefOfPath(path, folder) }
}
