import type { GuestState } from '@tesselwick/desktop/types/guests.ts'
import { useCallback, useSyncExternalStore } from 'react'
import type { BrowserTargetId, LoadStage } from '../../../shared/browser/targets.ts'
import type { GuestHandle } from './guest-handle.ts'
import { attachedTargets, getGuest, onAttachedChanged, onGuestChanged, pooledGuest } from './pool.ts'

/** The pages of this window that may be driven. */
export const useBrowserTargets = (): ReadonlySet<BrowserTargetId> => useSyncExternalStore(onAttachedChanged, attachedTargets)

/** The page, while it may be driven. */
export function useGuest(targetId: BrowserTargetId | undefined): GuestHandle | undefined {
  const isAttached = useBrowserTargets().has(targetId ?? '')
  const read = () => (isAttached && targetId !== undefined ? getGuest(targetId) : undefined)
  return useSyncExternalStore(onGuestChanged, read)
}

type GuestNavigation = { url: string | null; loadStage: LoadStage; canGoBack: boolean; canGoForward: boolean }
const NOWHERE: GuestNavigation = { url: null, loadStage: 'idle', canGoBack: false, canGoForward: false }
const navigations = new WeakMap<GuestState, GuestNavigation>()

/** Where a page is and which ways it can step; the same object for the same state. */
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

/** Where a page is on its way to that the person has sent there. Where a page goes by itself shows once it has arrived. */
export function useAddressOnWay(targetId: BrowserTargetId): string | undefined {
  const read = () => {
    const pooled = pooledGuest(targetId)
    return pooled?.state?.stage === 'waiting' ? pooled.addressOnWay : undefined
  }
  return useSyncExternalStore(onGuestChanged, read)
}

/** Steps a page through its own history, and says whether there was a page that way. */
export const goGuest = (targetId: BrowserTargetId, direction: 'back' | 'forward'): boolean => getGuest(targetId)?.step(direction) ?? false

/** Hears the mouse's thumb buttons over a page. */
export const onPageThumb = (targetId: BrowserTargetId, listener: (direction: 'back' | 'forward') => void): (() => void) =>
  getGuest(targetId)?.on('thumb', ({ direction }) => listener(direction)) ?? (() => {})
