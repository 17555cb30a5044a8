import { useCallback, useState } from 'react'

type Entrance = 'surface' | 'icon'
/** How an image looks before it fades in. */
const ARRIVAL_PENDING: Record<Entrance, string> = { surface: 'opacity-0', icon: 'scale-75 opacity-0' }
/** All images use the same transition, so that images which arrive at different moments still look like one movement. */
const ARRIVAL_TRANSITION = 'transition-[opacity,scale] duration-(--time-settle) motion-reduce:transition-none'

/** Images that this window has already loaded. They appear at once. */
const arrivedSources = new Set<string>()

/** Fades in an image that loads after its surroundings. Reserve its space, and show nothing else there before. */
export function useImageArrival(source: string | null | undefined, entrance: Entrance = 'surface') {
  const [phase, setPhase] = useState(() => (source && !arrivedSources.has(source) ? 'pending' : 'settled'))
  const attach = useCallback(
    (image: HTMLImageElement | null) => {
      if (!image?.complete || image.naturalWidth === 0) return
      if (source) arrivedSources.add(source)
      setPhase('settled')
    },
    [source],
  )
  const onLoad = () => {
    if (source) arrivedSources.add(source)
    setPhase((current) => (current === 'pending' ? 'arriving' : current))
  }
  const className =
    phase === 'settled' ? '' : phase === 'arriving' ? ARRIVAL_TRANSITION : `${ARRIVAL_TRANSITION} ${ARRIVAL_PENDING[entrance]}`
  return { attach, className, isPending: phase === 'pending', onLoad }
}
