import { toast } from '../../kit/ui/toast/index.ts'
import { followStream, type FollowedStream } from '../base/rpc/follow-stream.ts'
import { captureException } from '../base/capture.ts'

/**
 * Tells the person when a page that the agent controls was refused a file outside the agent's folders. `subscribe` calls the procedure that
 * streams such refusals. Returns a function that stops this.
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
