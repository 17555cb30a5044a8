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
 * Puts files beside the document and links them at the current selection, even if the person has gone on writing by the time they are there.
 * Files can be given by their path. If some can't be placed, rejects after inserting the others.
 */
export async function insertFiles(
  view: EditorView,
  folder: string,
  files: readonly (File | string)[],
  { from, to }: { from: number; to: number } = view.state.selection,
): Promise<void> {
  const place = keepPlace(view, from, to)
  view.focus()
  const outcomes = await Promise.allSettled(files.map((file) => placeFile(folder, file)))
  const placed = outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' ? [outcome.value] : []))
  if (placed.length) place.fill((tr, range) => putInline(tr, range, nodesFor(tr.doc.type.schema, placed)))
  else place.release()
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
