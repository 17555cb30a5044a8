import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { GuestRequest, Partition, RequestVerdict } from '@tesselwick/desktop/types/partitions.ts'
import { fileUrlOf, hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { placeNow } from '../../base/files/moves.ts'
import { movedPath } from '../../base/files/moves/moved-path.ts'
import { publisher } from '../../base/publisher.ts'
import { loadPage, openForPage } from '../../files/loaded-pages.ts'
import { asWritten, type LocalPageServices } from '../../files/local-pages.ts'
import { isPageCode } from '../../files/page-contents.ts'
import { createRenamedPlaces } from '../../files/renamed-places.ts'
import { PAGE_HOSTS } from '../../files/scheme/foundation.ts'
import { isRefusedByName, isRefusedFile } from '../../files/view-rule.ts'
import { pageRules } from '../../guests/page-rules.ts'
import { guests } from '../../guests/registry.ts'
import { createShownFiles, isPdf, shownElsewhere, SHOWN_HOST, SHOWN_KINDS } from './shown-files.ts'

/**
 * Limits what local pages can load. An agent or a stranger may have written them, and they can use the network. Each shows what is in the
 * folder that held it when it loaded, and below, but only the pages of a site read it. The person can go anywhere except into the app's own
 * data.
 */
export function confineLocalPagesToTheirFolder(
  session: Pick<Partition, 'beforeRequest' | 'onHeaders'>,
  services: LocalPageServices,
): () => void {
  const shown = createShownFiles(session)
  const ends = [
    session.beforeRequest((request) => (isPreview(request.guest) && leadsAway(request) ? STAY : 'pass'), { kinds: ['mainFrame'] }),
    session.beforeRequest(
      async (request) => {
        const verdict = await localFileResponse(request, services)
        if (verdict !== SHOW) return verdict
        shown.serveTo(request.guest)
        return shownElsewhere(request.address)
      },
      { schemes: ['file:'] },
    ),
    session.onHeaders(
      (request, { headers }) => {
        const isOfPreview = isPreview(request.guest)
        if (isOfPreview && request.kind === 'mainFrame') keepOnceShown(request.guest)
        return [...headers, ...(framesApart.has(request) ? [APART] : []), ...(isOfPreview ? PREVIEW_HEADERS : [])]
      },
      { kinds: ['mainFrame', 'subFrame'], schemes: ['file:'] },
    ),
    () => shown.end(),
  ]
  return () => ends.forEach((end) => end())
}

/** Frames whose pages the page around them may not read. */
const framesApart = new WeakSet<object>()
/** Gives a frame an origin of its own, which neither reads the page around it nor is read by it. */
const APART = {
  name: 'content-security-policy',
  value:
    'sandbox allow-downloads allow-forms allow-modals allow-pointer-lock allow-popups allow-popups-to-escape-sandbox allow-scripts allow-top-navigation-by-user-activation',
}

const isPreview = (guest: Guest) => pageRules.of(guests.get(guest.targetId)?.entry.targetId ?? '').isPreview === true

/** A preview can be loaded again, but nothing takes its place. */
const leadsAway = ({ address, document }: GuestRequest) =>
  document?.startsWith('file:') === true && hostPathOfFileUrl(document) !== hostPathOfFileUrl(address)
/** The browser keeps a page whose next one has no content. */
const STAY: RequestVerdict = { answer: { status: 204, body: '' } }

/** Links to hosts that a preview can't reach do nothing. Otherwise the browser would show its error in place of the preview. */
function keepOnceShown(guest: Guest) {
  const stop = guest.on('navigated', ({ isWithinPage }) => {
    if (isWithinPage) return
    stop()
    // The page may be gone already.
    if (isPreview(guest)) guest.command('Runtime.evaluate', { expression: STAY_AT_LINKS }).catch(() => {})
  })
}
const STAY_AT_LINKS = `navigation.addEventListener('navigate', (event) => {
  if (event.cancelable && new URL(event.destination.url).origin !== location.origin) event.preventDefault()
})`

const previewHosts = [SHOWN_HOST, ...PAGE_HOSTS.map((host) => `https://${host}`)]
const previewSources = ["'self'", ...previewHosts, 'data:', 'blob:']
const PREVIEW_HEADERS = [
  // A content policy leaves out WebRTC and connections that are only opened ahead. Both can carry what the page has read. Older browsers
  // don't know this header. Pictures and films are redirected, and the policy below also holds for redirects.
  { name: 'connection-allowlist', value: `(response-origin ${previewHosts.map((host) => `"${host}/*"`).join(' ')});redirects=allow` },
  {
    name: 'content-security-policy',
    value: [
      `default-src ${previewSources.join(' ')} 'unsafe-inline' 'unsafe-eval'`,
      "form-action 'none'",
      'sandbox allow-forms allow-modals allow-same-origin allow-scripts',
    ].join('; '),
  },
  { name: 'x-dns-prefetch-control', value: 'off' },
]

/** The folders of the pages that were shown. */
const folders = createRenamedPlaces()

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

/** The page may show the file, but not read it. */
export const SHOW = 'show'

/** Decides a request for a local file. Anything that can't be judged is refused. */
export async function localFileResponse(request: FileRequest, services: LocalPageServices): Promise<RequestVerdict | typeof SHOW> {
  const { address, document, guest, kind } = request
  const asked = hostPathOfFileUrl(address)
  const rule = services.viewRule()
  if (asked === undefined || isRefusedByName(asked, rule)) return 'block'
  if (kind !== 'mainFrame') {
    const opened = await openForPage(request, asked)
    if (!opened) return 'block'
    const { file, isReadable, place } = opened
    if (!isReadable) framesApart.add(request)
    // The browser's viewer answers the page around it, unless that is another site.
    const isFrame = kind === 'subFrame' && !isPdf(asked)
    if (isReadable || isFrame || (kind !== 'xhr' && isPageCode(place))) return { file }
    await file.close()
    return SHOWN_KINDS.includes(kind) ? SHOW : 'block'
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
  const opened = await openForPage({ address, document, guest, kind: 'other' }, asked)
  await opened?.file.close()
  return opened !== undefined
}
