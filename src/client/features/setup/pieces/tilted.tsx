import type { CSSProperties, ReactNode } from 'react'
import { cn } from '../../../kit/tools/cn.ts'

type TiltedProps = {
  /** Identifies the piece in the next picture. */
  name: string
  /** In degrees. */
  rotate: number
  /** The variables for the page's animation out of the logo, see `setup.css`. Without them, the page doesn't move. */
  burst?: CSSProperties
  /** Set if the piece flies in from the previous picture, and so skips its own animation. */
  morph: boolean
  className?: string
  children: ReactNode
}

/** Positions and tilts a page of a picture. The outer element isn't tilted, so that it can be measured. */
export const Tilted = ({ burst, children, className, morph, name, rotate }: TiltedProps) => (
  <div className={cn('absolute', className)} data-hero-piece={name} data-rotate={rotate}>
    <div className={cn(burst && !morph && 'setup-burst')} style={{ ...burst, transform: `rotate(${rotate}deg)` }}>
      {children}
    </div>
  </div>
)
