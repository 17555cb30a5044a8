import { useQuery } from '@tanstack/react-query'
import type { PageCapture } from '../../../../../shared/browser/captures.ts'
import { liveOptions, rpcClient } from '../../../../rpc/client.ts'

const NONE: readonly PageCapture[] = []

/** The pages that have something to show of the microphone or the camera. */
export const usePageCaptures = (): readonly PageCapture[] => useQuery(liveOptions(rpcClient.browser.live.captures)()).data ?? NONE

/** Whether the person has paused all that the page captures. What a frame in it was let have since goes on. */
export const isSilent = ({ pausable, paused }: Pick<PageCapture, 'pausable' | 'paused'>): boolean => paused && pausable
