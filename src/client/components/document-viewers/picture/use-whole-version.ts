import { useEffect, useState } from 'react'

/** A version that can't be read may be half written: it counts once the file has been left alone for so long. */
const HALF_WRITTEN_MS = 3000

/** Which of a picture's versions to draw: the newest that has come whole. `isDrawn` is whether there is one to stay with until then. */
export function useWholeVersion(url: string, isDrawn: boolean): string {
  const [whole, setWhole] = useState(url)
  const isNext = isDrawn && whole !== url
  useEffect(() => {
    if (!isNext) return undefined
    const picture = new Image()
    const gone = new AbortController()
    const { signal } = gone
    let wait: ReturnType<typeof setTimeout> | undefined
    picture.addEventListener('load', () => setWhole(url), { signal })
    picture.addEventListener('error', () => (wait = setTimeout(() => setWhole(url), HALF_WRITTEN_MS)), { signal })
    picture.src = url
    return () => {
      gone.abort()
      clearTimeout(wait)
    }
  }, [isNext, url])
  if (!isDrawn && whole !== url) setWhole(url)
  return isDrawn ? whole : url
}
