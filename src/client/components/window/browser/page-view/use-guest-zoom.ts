/*
 * Follows a guest's zoom factor by reading it again at each zoom-set event, with 1 standing in
 * while there is no guest.
 */
import { useCallback, useSyncExternalStore } from 'react'
import type { BrowserTargetId } from '../../../../../shared/browser/targets.ts'
import { useGuest } from '../../../../lib/guest-pool/use-guest.ts'

export function useGuestZoom(targetId: BrowserTargetId): number {
  const guest = useGuest(targetId)
  // Stays the same function until the guest changes, because useSyncExternalStore subscribes anew
  // for each new one.
  const follow = useCallback((onChange: () => void) => guest?.on('zoom-set', onChange) ?? (() => {}), [guest])
  return useSyncExternalStore(follow, () => guest?.zoom() ?? 1)
}
