import { toast } from '../components/ui/toast/index.ts'
import { followStream, type FollowedStream } from '../rpc/follow-stream.ts'
import { captureException } from './exception-capture/capture.ts'

/**
 * Says it when a page that the agent drives was kept from a file outside the agent's folders. `subscribe` is the call of the
 * procedure that streams such refusals. Answers how to stop.
 */
export function initBrowserNavigationNotices(subscribe: FollowedStream<unknown>['subscribe']): () => void {
  const stopped = new AbortController()
  void followStream({
    subscribe,
    signal: stopped.signal,
    onFailure: captureException,
    take: () =>
      toast('That file is outside the folders Tesselwick can use here', { description: 'Open it from Files, or from the address bar.' }),
  })
  return () => stopped.abort()
}
