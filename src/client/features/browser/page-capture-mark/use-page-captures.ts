import { useQuery } from '@tanstack/react-query'
import type { PageCapture } from '../../../../shared/browser/captures.ts'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'

const NONE: readonly PageCapture[] = []

/** The pages that are using the microphone or camera, ask for them, or were refused them. */
export const usePageCaptures = (): readonly PageCapture[] => useQuery(liveOptions(rpcClient.browser.live.captures)()).data ?? NONE

/** Whether the person has paused everything that the page captures. A frame in the page that got access afterwards still captures. */
export const isSilent = ({ pausable, paused }: Pick<PageCapture, 'pausable' | 'paused'>): boolean => paused && pausable
