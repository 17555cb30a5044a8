/*
 * Maps each watched address to its latest title, its listeners and the controller that ends its
 * stream. The first watcher starts the stream and later ones join it. A title is stored before the
 * listeners are called, so that they can read it with `titleOf`.
 */
import type { LinkServices } from '../link-services.ts'
import { followStream, type FollowedStream } from '../../base/rpc/follow-stream.ts'

type PageTitles = NonNullable<LinkServices['pageTitles']>
type Followed = { title: string | undefined; listeners: Set<() => void>; stop: AbortController }

/** Keeps the titles of pages for the links that are currently shown. Links to the same address share one stream. */
export function createPageTitles(streamOf: (url: string) => FollowedStream<string | null>['subscribe']): PageTitles {
  const followed = new Map<string, Followed>()

  function follow(url: string): Followed {
    const page: Followed = { title: undefined, listeners: new Set(), stop: new AbortController() }
    followed.set(url, page)
    void followStream({
      subscribe: streamOf(url),
      signal: page.stop.signal,
      take(title) {
        page.title = title ?? undefined
        for (const listener of page.listeners) listener()
      },
    })
    return page
  }

  return {
    titleOf: (url) => followed.get(url)?.title,
    watch(url, changed) {
      const page = followed.get(url) ?? follow(url)
      page.listeners.add(changed)
      return () => {
        page.listeners.delete(changed)
        if (page.listeners.size) return
        page.stop.abort()
        // A stop function may be called again after the address has been followed anew. The
        // comparison keeps that newer entry in the map.
        if (followed.get(url) === page) followed.delete(url)
      }
    },
  }
}
