import path from 'node:path'
import type { Layout } from '../../../shell/contracts.ts'
import { linkTargetMapper } from '../../../shell/paths/layout.ts'
import { unsandboxedOperandRefusal } from '../../../shell/paths/refusals.ts'
import { shellPath } from '../../../shell/paths/spelling.ts'
import { CdpRefusal, type CdpParams } from '../cdp-messages.ts'
import { agentFileCopies } from '../../program/places.ts'
import { giveFile } from './given-files.ts'

type Given = { readLayout: () => Promise<Layout | undefined>; targetId: string }

/**
 * Checks the files that a command names. The browser reads and writes files as the person, outside every sandbox, so a file that the
 * session may not use is refused, and the page gets copies of the others.
 */
export async function withFiles(method: string, params: CdpParams, given: Given): Promise<CdpParams> {
  const { data, downloadPath, files } = params as { data?: { files?: unknown }; downloadPath?: unknown; files?: unknown }
  if (method === 'DOM.setFileInputFiles') return { ...params, files: await copiesOf(files, given) }
  if (method === 'Input.dispatchDragEvent' && data?.files) return { ...params, data: { ...data, files: await copiesOf(data.files, given) } }
  if (method.endsWith('.setDownloadBehavior') && downloadPath !== undefined && !isAmongCopies(downloadPath)) {
    const layout = await layoutOf(given)
    const folder = wholePath(downloadPath)
    const refused = unsandboxedOperandRefusal(layout, shellPath(folder), 'write')
    if (refused !== undefined) throw new CdpRefusal(refused)
    return { ...params, downloadPath: linkTargetMapper(layout)?.(folder) ?? folder }
  }
  return params
}

/** The app itself gave the program this folder, and moves the download to where the agent wants it. Agents can't reach the folder. */
const isAmongCopies = (folder: unknown) => typeof folder === 'string' && path.resolve(folder).startsWith(agentFileCopies() + path.sep)

async function copiesOf(files: unknown, given: Given): Promise<string[]> {
  const paths = Array.isArray(files) ? files.map(wholePath) : []
  const layout = await layoutOf(given)
  return Promise.all(paths.map((file) => giveFile(given.targetId, file, layout)))
}

/** The browser kills a page that is given a path that isn't absolute. */
function wholePath(file: unknown): string {
  if (typeof file !== 'string' || !path.isAbsolute(file)) throw new CdpRefusal('Name files by their whole path.')
  return file
}

async function layoutOf({ readLayout }: Given): Promise<Layout> {
  const layout = await readLayout()
  if (!layout) throw new CdpRefusal('Your folders are not known yet.')
  return layout
}
