import type { GuestRequest, Partition, RequestVerdict } from '@tesselwick/desktop/types/partitions.ts'
import { fileUrlOf, hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { placeNow } from '../../base/files/moves.ts'
import { movedPath } from '../../base/files/moves/moved-path.ts'
import { publisher } from '../../base/publisher.ts'
import { loadPage, openForPage } from '../../files/loaded-pages.ts'
import { asWritten, type LocalPageServices } from '../../files/local-pages.ts'
import { createRenamedFolders } from '../../files/renamed-folders.ts'
import { isRefusedByName, isRefusedFile } from '../../files/view-rule.ts'
import { guests } from '../../guests/registry.ts'

/**
 * Limits what local pages can read. An agent or a stranger may have written them, and they can use the network. Each may read the folder
 * that held it when it loaded, and everything below, as if a server served that folder. The person can go anywhere except into the app's
 * own data.
 */
export function confineLocalPagesToTheirFolder(session: Pick<Partition, 'beforeRequest'>, services: LocalPageServices): () => void {
  return session.beforeRequest((request) => localFileResponse(request, services), { schemes: ['file:'] })
}

/** The folders of the pages that were shown. */
const folders = createRenamedFolders()

/**
 * Where the file is now that was at a path. A page isn't loaded again when its folder is renamed, so its links and its history still have the
 * old name.
 */
async function movedFile(hostPath: string): Promise<string> {
  const now = placeNow(hostPath)
  const renamed = now === hostPath && (await folders.find(hostPath))
  return renamed ? movedPath(hostPath, renamed) : now
}

type FileRequest = Pick<GuestRequest, 'address' | 'guest' | 'kind' | 'document' | 'documentId' | 'pageId'>

/** Decides a request for a local file. Anything that can't be judged is refused. */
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
    const now = written === asked ? await movedFile(asked) : written
    // The page then says that the file doesn't exist.
    return now === asked ? { file: null } : leadTo(now)
  }
  void folders.remember(asked)
  // Pages in one folder can access each other's windows. So a file that a link brings in from elsewhere is shown under its real path.
  return page.isElsewhere ? leadTo(page.real) : { file: (await page.open(asked)) ?? null }
}

/** Whether a page may save a local file. If the tab shows nothing yet, the person opened the file themselves. */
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
