import { useEffect, useState } from 'react'

/** The picture at an address, once it can be drawn on a canvas and taken out of that again. */
export function usePicture(address: string): { image?: HTMLImageElement; isGone?: true } {
  const [loaded, setLoaded] = useState<{ address: string; image?: HTMLImageElement; isGone?: true }>()
  useEffect(() => {
    let isWanted = true
    const image = new Image()
    image.crossOrigin = 'anonymous'
    image.src = address
    image.decode().then(
      () => isWanted && setLoaded({ address, image }),
      () => isWanted && setLoaded({ address, isGone: true }),
    )
    return () => {
      isWanted = false
    }
  }, [address])
  return loaded?.address === address ? loaded : {}
}
