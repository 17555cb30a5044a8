import { useCallback, useState } from 'react'

type Entrance = 'surface' | 'icon'
/** Where a late image starts from. */
const ARRIVAL_PENDING: Record<Entrance, string> = { surface: 'opacity-0', icon: 'scale-75 opacity-0' }
/** One curve for all, so that images which land at different moments still read as one thing happening. */
const ARRIVAL_TRANSITION = 'transition-[opacity,scale] duration-(--time-settle) motion-reduce:transition-none'

/** Sources that have been loaded in this window; drawn again, they are simply there. */
const arrivedSources = new Set<string>()

/** Fades an image in that arrives after its place was drawn. The place has to be reserved, and nothing visible to stand there before. */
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
