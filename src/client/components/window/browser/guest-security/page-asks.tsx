/*
 * Chooses the one question to show over a page: a script's dialog goes before a waiting sign-in.
 * Dialogs come from the guest's own state, sign-ins from a live list for all pages.
 */
import { useSyncExternalStore } from 'react'
import { useQuery } from '@tanstack/react-query'
import type { BrowserTargetId } from '../../../../../shared/browser/targets.ts'
import { getGuest, onGuestChanged } from '../../../../lib/guest-pool/pool.ts'
import { PageDialog } from './page-dialog.tsx'
import { SignInAsk } from './sign-in-ask.tsx'
import type { SignInRequest } from '../../../../../shared/browser/security.ts'
import { liveOptions, rpcClient } from '../../../../rpc/client.ts'

/** The questions that a visible page has for the person. */
export function PageAsks({ layer, place, targetId }: { layer: number; place: HTMLElement; targetId: BrowserTargetId }) {
  // React compares snapshots by identity, so state() has to return the same object until something
  // changes.
  const state = useSyncExternalStore(onGuestChanged, () => getGuest(targetId)?.state())
  const signIn = useGuestSignIn(targetId)
  const { address = '', dialog } = state ?? {}
  if (dialog) {
    // Another kind or message mounts the dialog afresh, so text typed for one prompt doesn't carry
    // over to the next.
    const key = `${dialog.kind} ${dialog.message}`
    return <PageDialog dialog={dialog} key={key} layer={layer} place={place} targetId={targetId} url={address} />
  }
  return signIn ? <SignInAsk key={signIn.id} layer={layer} place={place} request={signIn} /> : null
}

/** The sign-in that the page has been waiting for the longest. */
function useGuestSignIn(targetId: BrowserTargetId): SignInRequest | undefined {
  const { data } = useQuery(liveOptions(rpcClient.browser.live.signIns)())
  // Takes the first match, so the list's order decides which request is asked about.
  return data?.find((request) => request.targetId === targetId)
}
