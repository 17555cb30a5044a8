import { useEffect, useState } from 'react'
import { cn } from '../tools/cn.ts'
import { decodeImage, isImageDecoded } from '../tools/decoded-images.ts'

function useImagesDecoded(sources: readonly string[]): boolean {
  const key = sources.join('\n')
  const [isReady, setReady] = useState(() => sources.every(isImageDecoded))
  useEffect(() => {
    let isGone = false
    void Promise.all(key.split('\n').map(decodeImage)).then(() => isGone || setReady(true))
    return () => {
      isGone = true
    }
  }, [key])
  return isReady
}

/**
 * Fades an element in once all of its images can be painted. Put the classes last if the element has an opacity of its own. They are empty
 * if there was nothing to wait for.
 */
export function useDecodedEntrance(sources: readonly string[]): { className: string; isReady: boolean } {
  const isReady = useImagesDecoded(sources)
  const [hadToWait] = useState(!isReady)
  const className = cn(hadToWait && 'transition-opacity duration-200 ease-out motion-reduce:transition-none', !isReady && 'opacity-0')
  return { className, isReady }
}
