import path from 'node:path'
import type { GuestRequest, Partition, RequestVerdict } from '@tesselwick/desktop/types/partitions.ts'
import { fileUrlOf, hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { asWritten, sitsBesidePage, type LocalPageServices } from '../../files/local-pages.ts'
import { isRefusedByName } from '../../files/view-rule.ts'

/**
 * Pages that lie on this computer may be written by an agent or come from a stranger, and they have the network: each reaches its own
 * folder and what is below it, as from a server of that folder. The person goes wherever they like, but not into the app's own data.
 */
export function confineLocalPagesToTheirFolder(session: Pick<Partition, 'beforeRequest'>, services: LocalPageServices): () => void {
  return session.beforeRequest((request) => localFileResponse(request, services), { schemes: ['file:'] })
}

type FileRequest = Pick<GuestRequest, 'address' | 'kind' | 'document'>

/** What nothing can be said about is refused. */
export async function localFileResponse(request: FileRequest, services: LocalPageServices): Promise<RequestVerdict> {
  const { address, document, kind } = request
  const asked = hostPathOfFileUrl(address)
  if (asked === undefined || isRefusedByName(asked, services.viewRule())) return 'block'
  if (kind !== 'mainFrame') {
    const page = document === undefined ? undefined : hostPathOfFileUrl(document)
    const file = page && (await sitsBesidePage(asked, page, services))
    return file ? { file } : 'block'
  }
  const realPlace = (at: string) => services.disk.look('realPath', { at }).catch(() => undefined)
  const [file, folder] = await Promise.all([realPlace(asked), realPlace(path.dirname(asked))])
  if (file === undefined) {
    const page = document === undefined ? undefined : hostPathOfFileUrl(document)
    const written = page === undefined ? asked : asWritten(asked, page, services.viewRule())
    // The page then says that nothing is there.
    return written === asked ? { file: asked } : { redirect: fileUrlOf(written) + (URL.parse(address)?.search ?? '') }
  }
  if (isRefusedByName(file, services.viewRule())) return 'block'
  // Pages of one folder may look into each other's windows, so what a link brings in from elsewhere is shown where it lies.
  if (path.dirname(file) !== folder) return { redirect: fileUrlOf(file) + (URL.parse(address)?.search ?? '') }
  return { file }
}
