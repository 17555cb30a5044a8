import type { CSSProperties } from 'react'
import { cn } from '../tools/cn.ts'
import { useHasWaited } from './delayed.tsx'

const DEFAULT_THICKNESS = 2

/**
 * A spinner. It keeps its space but stays invisible for `delay` milliseconds, so that a short wait shows nothing. If it is the reaction to
 * a click, set the delay to 0. Otherwise the control seems not to react.
 */
export function Spinner({
  className,
  delay = 300,
  thickness = DEFAULT_THICKNESS,
}: {
  className?: string
  delay?: number
  thickness?: number
}) {
  const isDrawn = useHasWaited(delay)
  const box = cn('relative inline-block size-4 shrink-0', className)
  if (!isDrawn) return <span aria-hidden className={box} />
  return (
    <span aria-label="Loading" className={box} role="status">
      <span className="absolute inset-0 rounded-full border-current opacity-15" style={{ borderWidth: thickness }} />
      <span className="absolute inset-0 animate-spin rounded-full will-change-transform" style={turningRing(thickness)} />
    </span>
  )
}

function turningRing(thickness: number): CSSProperties {
  const edge = (offset: number) => `calc(100% - ${thickness + offset}px)`
  return {
    background: 'conic-gradient(transparent 0deg, currentColor 270deg, transparent 270deg)',
    maskImage: `radial-gradient(closest-side, transparent ${edge(0.5)}, #000 ${edge(-0.5)})`,
  }
}
