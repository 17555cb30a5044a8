import path from 'node:path'
import type { FolderOperation } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import type { Layout } from '../../../shell/contracts.ts'
import { unsandboxedOperandRefusal } from '../../../shell/paths/refusals.ts'
import { shellPath } from '../../../shell/paths/spelling.ts'
import { CdpRefusal, type CdpParams } from '../cdp-messages.ts'

type FileUse = { files: unknown; use: FolderOperation }

/** The files of this computer that a command names. The browser reads and writes them as the person, outside every sandbox. */
const FILES_OF: Record<string, (params: CdpParams) => FileUse> = {
  'Browser.setDownloadBehavior': ({ downloadPath }) => ({ files: [downloadPath], use: 'write' }),
  'Page.setDownloadBehavior': ({ downloadPath }) => ({ files: [downloadPath], use: 'write' }),
  'DOM.setFileInputFiles': ({ files }) => ({ files, use: 'read' }),
  'Input.dispatchDragEvent': ({ data }) => ({ files: (data as { files?: unknown } | undefined)?.files, use: 'read' }),
}

/** Refuses a command that names a file which the session may not use. */
export function checkFileParams(method: string, params: CdpParams, layout: Layout | undefined): void {
  if (!Object.hasOwn(FILES_OF, method)) return
  const { files, use } = FILES_OF[method](params)
  for (const file of Array.isArray(files) ? (files as unknown[]) : []) {
    if (file === undefined) continue
    // The browser ends a page that was given any other.
    if (typeof file !== 'string' || !path.isAbsolute(file)) throw new CdpRefusal('Name files by their whole path.')
    const refused = layout ? unsandboxedOperandRefusal(layout, shellPath(file), use) : 'Your folders are not known yet.'
    if (refused !== undefined) throw new CdpRefusal(refused)
  }
}
