/*
 * Watches the modification time of the file behind a page, and reloads the page in place when that
 * time changes, unless the change falls within an edit made through the page editor. The note that
 * tells of the reload is drawn into the page's own container.
 */
import { useQuery } from '@tanstack/react-query'
import { useEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import type { BrowserTargetId } from '../../../../../shared/browser/targets.ts'
import { getGuest, pooledGuest } from '../../../../lib/guest-pool/pool.ts'
import { liveOptions, rpcClient } from '../../../../rpc/client.ts'
import { UpdatedNote } from '../../../document-viewers/states/updated-note.tsx'
import { useUpdatedNote } from '../../../document-viewers/states/use-updated-note.ts'
import { editEnds } from '../page-editor/page-edits.ts'
import { reloadKeepingScroll } from './reload-keeping-scroll.ts'

/** Keeps a page that shows a file of this computer as the file is, and says so over the page. */
export function FilePageReload({ isShown, path, target }: { isShown: boolean; path: string; target: BrowserTargetId }) {
  const { mark, ...note } = useUpdatedNote()
  const modifiedAt = useQuery(liveOptions(rpcClient.files.live.info)({ input: { path } })).data?.modifiedAt
  const seen = useRef<number>(undefined)
  useEffect(() => {
    // The first time that arrives is only the baseline, so a page just opened isn't reloaded.
    seen.current ??= modifiedAt
    if (modifiedAt === undefined || modifiedAt === seen.current) return undefined
    const over = new AbortController()
    // Waits for an edit that is still ending, since its time span is needed below.
    void Promise.resolve(editEnds.get(target)).then((edited) => {
      if (over.signal.aborted) return
      // Set only after the wait, so a run that was aborted leaves the change to be noticed by the
      // next.
      seen.current = modifiedAt
      const guest = getGuest(target)
      // Both ends count: for an edit from 100 to 140, a change at 140 is skipped and one at 141
      // reloads.
      if (!guest || (edited && edited.since <= modifiedAt && modifiedAt <= edited.until)) return
      void reloadKeepingScroll(guest)
      mark(modifiedAt)
    })
    return () => over.abort()
  }, [mark, modifiedAt, target])
  // Pages are painted over the window's own screens.
  const page = isShown ? pooledGuest(target)?.container : undefined
  return page ? createPortal(<UpdatedNote {...note} />, page) : null
}
