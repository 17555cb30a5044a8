import { useSyncExternalStore } from 'react'
import type { BrowserTargetId } from '../../../../../shared/browser/targets.ts'
import { getGuest, onGuestChanged } from '../../../../lib/guest-pool/pool.ts'
import { PageDialog } from './page-dialog.tsx'
import { SignInAsk } from './sign-in-ask.tsx'
import { useGuestSignIn } from './use-guest-sign-in.ts'

/** What a page that is on screen wants to know from the person. */
export function PageAsks({ layer, place, targetId }: { layer: number; place: HTMLElement; targetId: BrowserTargetId }) {
  const state = useSyncExternalStore(onGuestChanged, () => getGuest(targetId)?.state())
  const signIn = useGuestSignIn(targetId)
  const { address = '', dialog } = state ?? {}
  if (dialog) {
    const key = `${dialog.kind} ${dialog.message}`
    return <PageDialog dialog={dialog} key={key} layer={layer} place={place} targetId={targetId} url={address} />
  }
  return signIn ? <SignInAsk key={signIn.id} layer={layer} place={place} request={signIn} /> : null
}
