import { useQueryClient } from '@tanstack/react-query'
import { atom, useAtomValue } from 'jotai'
import { useEffect, useRef } from 'react'
import { rpcClient } from '../../base/rpc/client.ts'
import { windowTabsAtom } from '../../tabs/window-tabs/window-tabs-atom.ts'
import { thumbnailKey } from './use-page-picture.ts'

const everyTabIdAtom = atom((get): ReadonlySet<string> => new Set(get(windowTabsAtom).tabs.map(({ id }) => id)))

/** Deletes the pictures of tabs that no longer exist. Use it once per window. If it fails, the next window that starts tries again. */
export function usePageThumbnailHousekeeping(): void {
  const client = useQueryClient()
  const ids = useAtomValue(everyTabIdAtom)
  const before = useRef<ReadonlySet<string>>(undefined)
  useEffect(() => {
    const { keepOnly, forget } = rpcClient.browser.thumbnails
    const gone = before.current && Array.from(before.current.difference(ids))
    before.current = ids
    if (!gone) {
      if (ids.size) keepOnly.call({ keys: Array.from(ids) }).catch(() => {})
      return
    }
    if (!gone.length) return
    for (const id of gone) client.removeQueries({ queryKey: thumbnailKey(id) })
    forget.call({ keys: gone }).catch(() => {})
  }, [client, ids])
}
