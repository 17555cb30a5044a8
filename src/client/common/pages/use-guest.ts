import type { GuestState } from '@tesselwick/desktop/types/guests.ts'
import { useCallback, useSyncExternalStore } from 'react'
import type { BrowserTargetId, LoadStage } from '../../../shared/browser/targets.ts'
import type { GuestHandle } from './guest-handle.ts'
import { attachedTargets, getGuest, onAttachedChanged, onGuestChanged, pooledGuest } from './pool.ts'

/** The pages of this window that can be controlled. */
export const useBrowserTargets = (): ReadonlySet<BrowserTargetId> => useSyncExternalStore(onAttachedChanged, attachedTargets)

/** The page's handle, while the page can be controlled. */
export function useGuest(targetId: BrowserTargetId | undefined): GuestHandle | undefined {
  const isAttached = useBrowserTargets().has(targetId ?? '')
  const read = () => (isAttached && targetId !== undefined ? getGuest(targetId) : undefined)
  return useSyncExternalStore(onGuestChanged, read)
}

type GuestNavigation = { url: string | null; loadStage: LoadStage; canGoBack: boolean; canGoForward: boolean }
const NOWHERE: GuestNavigation = { url: null, loadStage: 'idle', canGoBack: false, canGoForward: false }
const navigations = new WeakMap<GuestState, GuestNavigation>()

/** Returns a page's address and whether it can go back and forward. The same state gives the same object. */
function navigationOf(state: GuestState | undefined): GuestNavigation {
  if (!state) return NOWHERE
  const { address, canGoBack, canGoForward, stage } = state
  const known = navigations.get(state) ?? {
    url: address.startsWith('about:blank') ? null : address,
    loadStage: stage,
    canGoBack,
    canGoForward,
  }
  navigations.set(state, known)
  return known
}

export function useGuestNavigation(targetId: BrowserTargetId | undefined): GuestNavigation {
  const read = useCallback(() => navigationOf(targetId === undefined ? undefined : pooledGuest(targetId)?.state), [targetId])
  return useSyncExternalStore(onGuestChanged, read)
}

/** The address that is loading because the person asked for it. Where a page goes by itself only shows once it has arrived. */
export function useAddressOnWay(targetId: BrowserTargetId): string | undefined {
  const read = () => {
    const pooled = pooledGuest(targetId)
    return pooled?.state?.stage === 'waiting' ? pooled.addressOnWay : undefined
  }
  return useSyncExternalStore(onGuestChanged, read)
}

/** Goes back or forward in a page's history. Returns whether there was a page in that direction. */
export const goGuest = (targetId: BrowserTargetId, direction: 'back' | 'forward'): boolean => getGuest(targetId)?.step(direction) ?? false

/** Calls `listener` when the person presses a thumb button of the mouse over a page. */
export const onPageThumb = (targetId: BrowserTargetId, listener: (direction: 'back' | 'forward') => void): (() => void) =>
  getGuest(targetId)?.on('thumb', ({ direction }) => listener(direction)) ?? (() => {})
