import type { GuestRequest, Partition, RequestVerdict } from '@tesselwick/desktop/types/partitions.ts'
import { fileUrlOf, hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { publisher } from '../../base/publisher.ts'
import { loadPage, openForPage } from '../../files/loaded-pages.ts'
import { asWritten, type LocalPageServices } from '../../files/local-pages.ts'
import { isRefusedByName, isRefusedFile } from '../../files/view-rule.ts'
import { guests } from '../../guests/registry.ts'

/**
 * Pages that lie on this computer may be written by an agent or come from a stranger, and they have the network: each reaches the folder
 * that held it as it loaded and what is below it, as from a server of that folder. The person goes wherever they like, but not into the
 * app's own data.
 */
export function confineLocalPagesToTheirFolder(session: Pick<Partition, 'beforeRequest'>, services: LocalPageServices): () => void {
  return session.beforeRequest((request) => localFileResponse(request, services), { schemes: ['file:'] })
}

type FileRequest = Pick<GuestRequest, 'address' | 'guest' | 'kind' | 'document' | 'documentId' | 'pageId'>

/** What nothing can be said about is refused. */
export async function localFileResponse(request: FileRequest, services: LocalPageServices): Promise<RequestVerdict> {
  const { address, document, guest, kind } = request
  const asked = hostPathOfFileUrl(address)
  const rule = services.viewRule()
  if (asked === undefined || isRefusedByName(asked, rule)) return 'block'
  if (kind !== 'mainFrame') {
    const file = await openForPage(request, asked)
    return file ? { file } : 'block'
  }
  const leadTo = (file: string) => ({ redirect: fileUrlOf(file) + (URL.parse(address)?.search ?? '') })
  const { mayRead, page } = await loadPage(request, services)
  const place = page?.real ?? asked
  if (isRefusedByName(place, rule)) return 'block'
  if (mayRead && !mayRead(place)) {
    publisher.publish('browser.navigation-refused', { targetId: guests.get(guest.targetId)?.entry.targetId ?? '' })
    return 'block'
  }
  if (!page) {
    const asking = document === undefined ? undefined : hostPathOfFileUrl(document)
    const written = asking === undefined ? asked : asWritten(asked, asking, rule)
    // The page then says that nothing is there.
    return written === asked ? { file: null } : leadTo(written)
  }
  // Pages of one folder may look into each other's windows, so what a link brings in from elsewhere is shown where it lies.
  return page.isElsewhere ? leadTo(page.real) : { file: (await page.open(asked)) ?? null }
}

/** Whether a guest may save a file of this computer. Where it shows nothing yet, the person has gone to the file. */
export async function maySaveFile(
  guest: GuestRequest['guest'],
  address: string,
  document: string | undefined,
  services: LocalPageServices,
) {
  const asked = hostPathOfFileUrl(address)
  if (asked === undefined) return false
  if (document === undefined) return !isRefusedFile(asked, services.viewRule())
  const file = await openForPage({ address, document, guest, kind: 'other' }, asked)
  await file?.close()
  return file !== undefined
}
