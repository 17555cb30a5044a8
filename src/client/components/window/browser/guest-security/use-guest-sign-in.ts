/*
 * Picks from the live query of sign-in requests the first one whose target matches, and gives
 * undefined while no data is there or none matches.
 */
import { useQuery } from '@tanstack/react-query'
import type { SignInRequest } from '../../../../../shared/browser/security.ts'
import type { BrowserTargetId } from '../../../../../shared/browser/targets.ts'
import { liveOptions, rpcClient } from '../../../../rpc/client.ts'

/** The sign-in for which the page has waited the longest. */
export function useGuestSignIn(targetId: BrowserTargetId): SignInRequest | undefined {
  const { data } = useQuery(liveOptions(rpcClient.browser.live.signIns)())
  return data?.find((request) => request.targetId === targetId)
}
