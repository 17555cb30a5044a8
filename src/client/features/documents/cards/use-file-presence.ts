import { useEffect, useState } from 'react'
import { useNearViewport } from '../../../kit/hooks/use-near-viewport.ts'

/** Whether a file is gone. Checks with a HEAD request once the element with `ref` comes near the view. Only a "not found" counts. */
export function useFilePresence(url: string | undefined): { isMissing: boolean; ref: ReturnType<typeof useNearViewport>['ref'] } {
  const { isNear, ref } = useNearViewport()
  const [missing, setMissing] = useState<string>()
  useEffect(() => {
    if (!isNear || !url) return undefined
    const request = new AbortController()
    fetch(url, { method: 'HEAD', signal: request.signal }).then(
      ({ status }) => {
        if (status === 404) setMissing(url)
      },
      // A request that fails or is aborted says nothing about the file.
      () => {},
    )
    return () => request.abort()
  }, [isNear, url])
  return { isMissing: url !== undefined && missing === url, ref }
}
