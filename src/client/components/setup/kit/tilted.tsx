import type { CSSProperties, ReactNode } from 'react'
import { cn } from '../../../lib/cn.ts'

type TiltedProps = {
  /** By it the piece is found again in the next picture. */
  name: string
  /** In degrees. */
  rotate: number
  /** How the page leaves the mark, see `setup.css`; without it the page stands still. */
  burst?: CSSProperties
  /** The piece arrives out of the picture before, and so does not burst. */
  morph: boolean
  className?: string
  children: ReactNode
}

/** A page of a picture at its place. The place itself is not tilted, so that it can be measured. */
export const Tilted = ({ burst, children, className, morph, name, rotate }: TiltedProps) => (
  <div className={cn('absolute', className)} data-hero-piece={name} data-rotate={rotate}>
    <div className={cn(burst && !morph && 'setup-burst')} style={{ ...burst, transform: `rotate(${rotate}deg)` }}>
      {children}
    </div>
  </div>
)
