import type { PptxViewerController } from '@extend-ai/react-pptx'
import { useEffect, useState } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'

type PptxSlideRailProps = {
  /** Zero-based. */
  activeIndex: number
  controller: PptxViewerController | null
  onSelect: (index: number) => void
  slideCount: number
}

export function PptxSlideRail({ activeIndex, controller, onSelect, slideCount }: PptxSlideRailProps) {
  const [list, setList] = useState<HTMLElement | null>(null)
  useEffect(() => {
    list?.children[activeIndex]?.scrollIntoView({ block: 'nearest' })
  }, [activeIndex, list])
  return (
    <div className="flex w-31 flex-none flex-col items-center gap-1 overflow-y-auto border-r border-border py-2" ref={setList}>
      {Array.from({ length: slideCount }, (_, index) => (
        <button
          aria-current={index === activeIndex ? 'page' : undefined}
          aria-label={`Slide ${index + 1}`}
          className={cn(
            'flex flex-none flex-col items-center gap-1 rounded-sm px-2.5 pt-2 pb-1 text-2xs text-muted-foreground tabular-nums outline-none focus-visible:ring-3 focus-visible:ring-ring/50 focus-visible:ring-inset',
            index === activeIndex ? 'bg-accent text-foreground' : 'hover:bg-muted',
          )}
          key={index}
          onClick={() => onSelect(index)}
          type="button"
        >
          <PptxSlideThumbnail controller={controller} index={index} />
          {index + 1}
        </button>
      ))}
    </div>
  )
}

/** A small live drawing of a slide. Only visible ones are painted, and they are released when they scroll away. */
function PptxSlideThumbnail({ controller, index }: { controller: PptxViewerController | null; index: number }) {
  const [host, setHost] = useState<HTMLElement | null>(null)
  const [isNear, setNear] = useState(false)
  useEffect(() => {
    if (!host) return undefined
    const observer = new IntersectionObserver(([entry]) => entry && setNear(entry.isIntersecting), { rootMargin: '300px 0px' })
    observer.observe(host)
    return () => observer.disconnect()
  }, [host])
  useEffect(() => {
    if (!isNear || !host || !controller?.isReady()) return undefined
    let isGone = false
    let dispose: (() => void) | undefined
    controller.renderThumbnail(index, host, { width: host.clientWidth }).then(
      (painted) => {
        if (isGone) painted()
        else dispose = painted
      },
      () => undefined, // This thumbnail stays empty. The others are drawn anyway.
    )
    return () => {
      isGone = true
      dispose?.()
    }
  }, [controller, host, index, isNear])
  return (
    <span
      aria-hidden
      className="block aspect-video w-22 overflow-clip rounded-xs bg-white shadow-xs dark:brightness-[0.88]"
      ref={setHost}
    />
  )
}
