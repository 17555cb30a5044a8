import { useEffect, useState } from 'react'
import { cn } from '../lib/cn.ts'
import { decodeImage, isImageDecoded } from '../lib/decoded-images.ts'

/** Whether every one of the images can be painted whole. */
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
 * For an element that shows images: it fades in once they are all there. The classes go last, over an opacity of its own. Where nothing
 * was to be waited for there are none.
 */
export function useDecodedEntrance(sources: readonly string[]): { className: string; isReady: boolean } {
  const isReady = useImagesDecoded(sources)
  const [hadToWait] = useState(!isReady)
  const className = cn(hadToWait && 'transition-opacity duration-200 ease-out motion-reduce:transition-none', !isReady && 'opacity-0')
  return { className, isReady }
}
