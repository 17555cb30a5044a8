import { useQuery } from '@tanstack/react-query'
import { useEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import type { BrowserTargetId } from '../../../../../shared/browser/targets.ts'
import { getGuest, pooledGuest } from '../../../../lib/guest-pool/pool.ts'
import { liveOptions, rpcClient } from '../../../../rpc/client.ts'
import { UpdatedNote } from '../../../document-viewers/states/updated-note.tsx'
import { useUpdatedNote } from '../../../document-viewers/states/use-updated-note.ts'
import { reloadKeepingScroll } from './reload-keeping-scroll.ts'

/** Keeps a page that shows a file of this computer as the file is, and says so over the page. */
export function FilePageReload({ isShown, path, target }: { isShown: boolean; path: string; target: BrowserTargetId }) {
  const { mark, ...note } = useUpdatedNote()
  const modifiedAt = useQuery(liveOptions(rpcClient.files.live.info)({ input: { path } })).data?.modifiedAt
  const seen = useRef<number>(undefined)
  useEffect(() => {
    const before = seen.current
    if (modifiedAt === undefined || modifiedAt === before) return
    seen.current = modifiedAt
    const guest = before === undefined ? undefined : getGuest(target)
    if (!guest) return
    void reloadKeepingScroll(guest)
    mark(modifiedAt)
  }, [mark, modifiedAt, target])
  // Pages are painted over the window's own screens.
  const page = isShown ? pooledGuest(target)?.container : undefined
  return page ? createPortal(<UpdatedNote {...note} />, page) : null
}
