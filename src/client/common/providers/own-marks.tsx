// Simple icons for model providers in the text colour, to tell them apart in a list.
import { Hand } from 'lucide-react'
import { type ComponentProps, type ReactNode, useId } from 'react'

type MarkProps = { className?: string }

/**
 * With the `evenodd` rule, a shape drawn inside another in the same path becomes a hole, which
 * `OpenCode` relies on. The icon is hidden from screen readers, so the provider's name has to
 * appear in text beside it.
 */
const Box = ({ children, className, viewBox = '0 0 24 24' }: MarkProps & { children: ReactNode; viewBox?: string }) => (
  <svg aria-hidden className={className} fill="currentColor" fillRule="evenodd" viewBox={viewBox}>
    {children}
  </svg>
)
/**
 * Makes a component from a single path on the 24 by 24 grid. Call it at module level: a call
 * during rendering would create a new component type each time, and React would remount the icon.
 */
const drawn = (path: string) => (props: MarkProps) => (
  <Box {...props}>
    <path d={path} />
  </Box>
)

/**
 * Doesn't use `Box`, because these are three open arcs drawn as strokes, and a fill would close
 * them into solid shapes.
 */
export const Cerebras = ({ className }: MarkProps) => (
  <svg aria-hidden className={className} fill="none" stroke="currentColor" strokeLinecap="round" strokeWidth="1.7" viewBox="0 0 24 24">
    <path d="M19 5a10 10 0 1 0 0 14M16.7 7.3a6.7 6.7 0 1 0 0 9.4M14.5 9.6a3.4 3.4 0 1 0 0 4.8" />
  </svg>
)
export const Fireworks = drawn('M5 5h2.6l3.2 7.6h2.4L16.4 5H19l-4 9.6h-6zM2 16.4h6.5v2.3H2zM15.5 16.4H22v2.3h-6.5z')
export const Groq = drawn(
  'M12 2.5a7 7 0 0 0 0 14h2.3V14H12a4.5 4.5 0 1 1 4.5-4.5v6a4.5 4.5 0 0 1-7.7 3.1l-1.8 1.8A7 7 0 0 0 19 15.5v-6a7 7 0 0 0-7-7Z',
)

export const XAI = drawn('M4 4h4.2l3.9 5.7L16.7 4H20l-6.3 7.9L20 21h-4.2l-4.2-6.2L6.9 21H3.7l6.5-8.2z')
export const ZAI = drawn('M4 4h16v3.5L9.8 17H20v3H4v-3.5L14.2 7H4z')

/**
 * The path strings double as React keys, so they must differ from each other.
 */
const LM_BARS = [
  'M3 3.5h11a1.25 1.25 0 0 1 0 2.5H3a1.25 1.25 0 0 1 0-2.5Z',
  'M7 9h12a1.25 1.25 0 0 1 0 2.5H7A1.25 1.25 0 0 1 7 9Z',
  'M3 14.5h9a1.25 1.25 0 0 1 0 2.5H3a1.25 1.25 0 0 1 0-2.5Z',
]
/**
 * Draws the bars twice: first a copy at 30% opacity, shifted by 2.5 and 3 units, then the solid
 * bars on top. This mark has a title and the `img` role, so screen readers announce it. Its 56
 * pixel size applies unless CSS from `className` overrides it.
 */
export const LMStudio = ({ className }: MarkProps) => (
  <svg
    className={className}
    fill="currentColor"
    fillRule="evenodd"
    height="56"
    role="img"
    style={{ flex: 'none', lineHeight: 1 }}
    viewBox="0 0 24 24"
    width="56"
  >
    <title>LM Studio</title>
    <g fillOpacity="0.3" transform="translate(2.5 3)">
      {LM_BARS.map((bar) => (
        <path d={bar} key={bar} />
      ))}
    </g>
    {LM_BARS.map((bar) => (
      <path d={bar} key={bar} />
    ))}
  </svg>
)

/**
 * The centres of a 3 by 3 grid, used for both axes.
 */
const THIRDS = [160, 512, 864]
/**
 * Dots where x equals y, such as 512 and 512, get radius 130 and the other six get 90, so a
 * diagonal stands out. The outermost edges, 160 - 130 = 30 and 864 + 130 = 994, stay inside the
 * box of 1024.
 */
export const LocalAI = ({ className }: MarkProps) => (
  <svg aria-hidden className={className} fill="currentColor" preserveAspectRatio="xMidYMid meet" viewBox="0 0 1024 1024">
    {THIRDS.flatMap((x) => THIRDS.map((y) => <circle cx={x} cy={y} key={`${x} ${y}`} r={x === y ? 130 : 90} />))}
  </svg>
)

/**
 * The view box starts at 96 and spans 320, so the outer square from 96 to 416 fills it. The inner
 * square is a hole, and the faint rectangle sits inside that hole.
 */
export const OpenCode = (props: MarkProps) => (
  <Box {...props} viewBox="96 96 320 320">
    <path d="M96 96h320v320H96zM160 160h192v192H160z" />
    <path d="M192 224h128v96H192z" fillOpacity="0.4" />
  </Box>
)

/**
 * One solid dot at the top left and three at 20% opacity.
 */
export const Together = (props: MarkProps) => (
  <Box {...props}>
    <circle cx="6.5" cy="6.5" r="5" />
    <g fillOpacity="0.2">
      <circle cx="17.5" cy="6.5" r="5" />
      <circle cx="6.5" cy="17.5" r="5" />
      <circle cx="17.5" cy="17.5" r="5" />
    </g>
  </Box>
)

export function OpenRouter({ className }: MarkProps) {
  // An id must be unique in the document, or several of these icons would refer to the same clip
  // path. The colons that React can put in its ids are removed to keep the `url(#…)` reference
  // simple.
  const clip = `${useId().replaceAll(':', '')}-openrouter-clip`
  return (
    <svg aria-hidden className={className} viewBox="0 0 512 512">
      <clipPath id={clip}>
        <path d="M0 0h512v512H0z" />
      </clipPath>
      <g clipPath={`url(#${clip})`} fill="currentColor">
        <path d="M0 256c110 0 130-104 260-104h110M0 256c110 0 130 104 260 104h110" fill="none" stroke="currentColor" strokeWidth="72" />
        <path d="M360 66l152 86-152 86zM360 274l152 86-152 86z" />
      </g>
    </svg>
  )
}

/**
 * The Lucide icon is an outline, and the fill adds a light tint inside it.
 */
export const Jan = ({ className }: MarkProps) => <Hand className={className} fill="currentColor" fillOpacity={0.22} />

/** The app's own logo, cropped so that it looks as large as the others, which fill their box. */
export const TesselwickProviderGlyph = ({ className }: MarkProps) => <BrandIconGlyph className={className} viewBox="71 71 380 380" />

/** The app's own logo, with a margin around it. */
const BrandIconGlyph = ({ size, ...props }: ComponentProps<'svg'> & { size?: number | string }) => (
  <svg aria-hidden fill="currentColor" height={size} viewBox="0 0 520 520" width={size} {...props}>
    <path d="M159 71h204a88 88 0 0 1 88 88v204a88 88 0 0 1-88 88H159a88 88 0 0 1-88-88V159a88 88 0 0 1 88-88ZM380 141H260A119 119 0 0 0 141 260v120h120a119 119 0 0 0 119-119Z" />
  </svg>
)
