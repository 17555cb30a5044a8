/*
 * Calls `onSpring` with a tab's key once a file drag has stayed on that tab for `SPRING_AFTER_MS`.
 * The returned handlers share one pending timer: a move to another key, a leave, a drop or an
 * unmount clears it.
 */
import { useEffect, useMemo, useRef, type DragEvent } from 'react'
import { ownFileDragInAir, SPRING_AFTER_MS } from '../../../lib/file-drag/own-drag.ts'

type Resting = { key: string; timer: ReturnType<typeof setTimeout> }

/** A drag of files that rests on a tab brings it up, so that they can be dropped on what it shows. */
export function useSpringTab(keyOf: (target: EventTarget | null) => string | undefined, onSpring: (key: string) => void) {
  const resting = useRef<Resting | null>(null)
  // Lets the handlers keep their identity while a timer that is already running still calls the
  // newest `onSpring`.
  const latest = useRef({ keyOf, onSpring })
  useEffect(() => {
    latest.current = { keyOf, onSpring }
  })
  const { end, handlers } = useMemo(() => {
    const end = () => {
      clearTimeout(resting.current?.timer)
      resting.current = null
    }
    const onDragOver = ({ dataTransfer, target }: DragEvent) => {
      const isOfFiles = ownFileDragInAir() || dataTransfer.types.includes('Files')
      const key = isOfFiles ? latest.current.keyOf(target) : undefined
      // `dragover` repeats even while the pointer is still, so restarting on the same key would
      // put the timer off forever.
      if (key === resting.current?.key) return
      end()
      if (key !== undefined) resting.current = { key, timer: setTimeout(() => latest.current.onSpring(key), SPRING_AFTER_MS) }
    }
    const onDragLeave = ({ currentTarget, relatedTarget }: DragEvent) => {
      if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) end()
    }
    return { end, handlers: { onDragLeave, onDragOver, onDrop: end } }
  }, [])
  useEffect(() => end, [end])
  return handlers
}
