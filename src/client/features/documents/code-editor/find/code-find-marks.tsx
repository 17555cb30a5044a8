import type { EditorView } from '@codemirror/view'
import { useEffect, useMemo, useState } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'
import type { CodeFind } from './code-find.ts'

/** Ticks that would be closer than this are merged. */
const TICK_PX = 3
/** With more matches than this, any sample of them fills the strip. */
const MEASURED = 2000

/** Marks along the scroll bar where the matches of a search are. */
export function CodeFindMarks({ find: { active, starts }, view }: { find: CodeFind; view: EditorView }) {
  const strip = useStrip(view)
  const ticks = useMemo(() => {
    const { bottom, top } = view.lineBlockAt(view.state.doc.length)
    const whole = Math.max(bottom, top)
    if (whole <= 0 || strip.height <= 0) return []
    const placeOf = (start: number) => {
      const line = view.lineBlockAt(Math.min(start, view.state.doc.length))
      return Math.round((Math.min(1, (line.top + line.height / 2) / whole) * strip.height) / TICK_PX) * TICK_PX
    }
    const step = Math.max(1, Math.ceil(starts.length / MEASURED))
    const places = new Map<number, boolean>()
    for (let at = 0; at < starts.length; at += step) places.set(placeOf(starts[at]), false)
    if (active) places.set(placeOf(starts[active - 1]), true)
    return Array.from(places, ([place, isCurrent]) => ({ place, isCurrent }))
  }, [active, starts, strip, view])
  return (
    <div aria-hidden className="pointer-events-none absolute right-0 z-10 w-2" style={{ height: strip.height, top: strip.top }}>
      {ticks.map(({ isCurrent, place }) => (
        <span
          className={cn('absolute right-0.5 h-0.5 w-1.5 rounded-full', isCurrent ? 'z-10 bg-foreground' : 'bg-warning-ink/60')}
          data-find-mark={isCurrent ? 'current' : ''}
          key={place}
          style={{ top: Math.min(place, strip.height - 2) }}
        />
      ))}
    </div>
  )
}

/** The position of the editor's scrolling area. */
function useStrip({ contentDOM, dom, scrollDOM }: EditorView) {
  const [strip, setStrip] = useState({ height: 0, top: 0 })
  useEffect(() => {
    const measure = () => setStrip({ height: scrollDOM.clientHeight, top: dom.offsetTop + scrollDOM.offsetTop })
    const observer = new ResizeObserver(measure)
    observer.observe(scrollDOM)
    observer.observe(contentDOM)
    return () => observer.disconnect()
  }, [contentDOM, dom, scrollDOM])
  return strip
}
