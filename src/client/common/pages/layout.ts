import type { SurfaceSize } from '../../../shared/browser/targets.ts'

/** In the window's own pixels, from its upper left corner. */
type SlotBounds = SurfaceSize & { x: number; y: number }

/** A place in the layout that wants to show a page. */
export type SlotClaim = {
  /** 0 is the window's page pane. Higher layers are above it. Dialogs start at 50. */
  layer: number
  /** When the claim was made. On the same layer, the latest claim shows the page. */
  since: number
  bounds: SlotBounds
  /** One length for both lower corners, or one each for left and right. */
  bottomRadius?: string
  /** The page is laid out at this size instead of the slot's, and centred. If it is larger than the slot, it is scaled down. */
  renderedSize?: SurfaceSize
}

type Style = Partial<
  Record<'borderRadius' | 'height' | 'left' | 'pointerEvents' | 'top' | 'visibility' | 'width' | 'zIndex' | 'scale', string>
>
export type PageStyles = {
  container: Style
  element: Style
  /** Tab leads only into pages that the person sees. The app can still focus the others, in which agents type. */
  isReached: boolean
}

/** The size of a hidden page that no place has shown yet. */
const FIRST_SIZE: SurfaceSize = { width: 1280, height: 800 }
const TOPMOST = '2147483647'

const px = (value: number) => `${value}px`

export function frontmostClaim<Owner>(claims: Iterable<[Owner, SlotClaim]>): [Owner, SlotClaim] | undefined {
  let winner: [Owner, SlotClaim] | undefined
  for (const one of claims) {
    const [, { layer, since }] = one
    if (!winner || layer > winner[1].layer || (layer === winner[1].layer && since > winner[1].since)) winner = one
  }
  return winner
}

export function shownStyles({ bounds, bottomRadius = '0px', layer, renderedSize }: SlotClaim): PageStyles {
  const [left = '0px', right = left] = bottomRadius.trim().split(/\s+/)
  const borderRadius = `0px 0px ${right} ${left}`
  const container: Style = {
    borderRadius,
    height: px(bounds.height),
    left: px(bounds.x),
    pointerEvents: 'auto',
    top: px(bounds.y),
    visibility: 'visible',
    width: px(bounds.width),
    zIndex: String(layer),
  }
  const whole: Style = { borderRadius, height: '100%', left: '0px', scale: '1', top: '0px', width: '100%' }
  if (!renderedSize) return { container, element: whole, isReached: true }
  const { width, height } = renderedSize
  const scale = Math.min(1, bounds.width / width, bounds.height / height)
  const element: Style = {
    borderRadius: '0px',
    height: px(height),
    left: px((bounds.width - width * scale) / 2),
    scale: String(scale),
    top: px((bounds.height - height * scale) / 2),
    width: px(width),
  }
  return { container, element, isReached: true }
}

/** The window only draws what is inside it. At this scale, a larger page still fits, and is drawn completely and sharply. */
const SMALLEST_SCALE = 0.4

/** Returns the largest size at which a window can draw a page. */
export const largestDrawableSize = ({ width, height }: SurfaceSize): SurfaceSize => ({
  width: Math.floor(width / SMALLEST_SCALE),
  height: Math.floor(height / SMALLEST_SCALE),
})

/** Returns the size at which a hidden page is laid out, limited to what the window can draw. */
export const parkedSize = (wanted: SurfaceSize = FIRST_SIZE, budget: SurfaceSize): SurfaceSize => ({
  width: Math.min(wanted.width, budget.width),
  height: Math.min(wanted.height, budget.height),
})

/**
 * A hidden page keeps its layout and keeps running, for agents and for the moment when it comes back. Only sleep stops that. The window
 * shows a single pixel of it, and covers that (see `tokens.css`): without a graphics card, ten overlapping pages would slow the window down
 * to two frames a second, and so would ten transparent ones, however little of them shows. Pictures of the page still contain all of it.
 */
export function parkedStyles({ width, height }: SurfaceSize, isAsleep: boolean, window: SurfaceSize): PageStyles {
  const scale = Math.min(1, window.width / width, window.height / height)
  return {
    container: {
      borderRadius: '0px',
      height: '1px',
      left: '0px',
      pointerEvents: 'none',
      top: '0px',
      visibility: isAsleep ? 'hidden' : 'visible',
      width: '1px',
      zIndex: TOPMOST,
    },
    element: { borderRadius: '0px', height: px(height), left: '0px', scale: String(scale), top: '0px', width: px(width) },
    isReached: false,
  }
}
