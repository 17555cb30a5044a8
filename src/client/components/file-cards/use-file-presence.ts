import { useEffect, useState } from 'react'
import { useNearViewport } from '../../hooks/use-near-viewport.ts'

/**
 * Whether a file is gone. It is asked once the element under `ref` comes near the view, by a request without a body, and only a
 * plain "not found" counts.
 */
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
      // A request that fails, or is called off, tells nothing about the file.
      () => {},
    )
    return () => request.abort()
  }, [isNear, url])
  return { isMissing: url !== undefined && missing === url, ref }
}
