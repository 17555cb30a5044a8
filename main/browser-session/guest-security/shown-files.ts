import { readLocal } from '@tesselwick/desktop/chromium/partitions/local-files.ts'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { GuestRequest, Partition, RequestKind, RequestVerdict } from '@tesselwick/desktop/types/partitions.ts'
import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { openForPage } from '../../files/loaded-pages.ts'

// Pictures and films that a local page shows but may not read. They come from another site than the page, so the browser itself keeps their
// content from its scripts, as it does with the pictures of other sites.

export const SHOWN_HOST = 'https://shown-file.invalid'
/** What the browser can show without handing it to the page. */
export const SHOWN_KINDS: readonly RequestKind[] = ['image', 'media', 'other', 'subFrame']

export const isPdf = (file: string): boolean => /\.pdf$/i.test(file)

/** Sends the page's request on to the other site. */
export function shownElsewhere(address: string): RequestVerdict {
  return {
    answer: {
      status: 307,
      headers: [
        { name: 'location', value: address.replace(/^file:\/\//i, SHOWN_HOST) },
        { name: 'cache-control', value: 'no-store' },
      ],
      body: '',
    },
  }
}

/** Answers for that site while a page needs it. Otherwise the browser would ask about every picture of all sites. */
export function createShownFiles(session: Pick<Partition, 'beforeRequest'>) {
  const served = new Set<string>()
  let stop: (() => void) | undefined
  function end() {
    stop?.()
    stop = undefined
  }
  return {
    serveTo(guest: Guest): void {
      stop ??= session.beforeRequest(shownFile, { kinds: SHOWN_KINDS, schemes: ['https:'] })
      if (served.has(guest.targetId)) return
      served.add(guest.targetId)
      const leave = () => {
        for (const stopListening of ends) stopListening()
        served.delete(guest.targetId)
        if (!served.size) end()
      }
      const ends = [
        guest.on('gone', leave),
        guest.on('navigated', ({ address, isWithinPage }) => {
          if (!isWithinPage && !/^file:/i.test(address)) leave()
        }),
      ]
    },
    end,
  }
}

async function shownFile(request: GuestRequest): Promise<RequestVerdict> {
  if (!request.address.startsWith(`${SHOWN_HOST}/`)) return 'pass'
  const address = request.address.replace(SHOWN_HOST, 'file://')
  const asked = hostPathOfFileUrl(address)
  // A page of this site could read all that is shown.
  const isPage = request.kind === 'subFrame' && !isPdf(asked ?? '')
  // Only the page that was sent here gets the file.
  const opened = asked === undefined || isPage ? undefined : await openForPage(request, asked)
  return opened ? { answer: await readLocal(address, request.headers, opened.file) } : 'block'
}
