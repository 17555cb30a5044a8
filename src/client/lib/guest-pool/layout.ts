import type { SurfaceSize } from '../../../shared/browser/targets.ts'

/** In the window's own pixels, from its upper left corner. */
type SlotBounds = SurfaceSize & { x: number; y: number }

/** A place in the layout asks to show a page. */
export type SlotClaim = {
  /** 0 is the window's page pane; higher ones lie over it. Dialogs begin at 50. */
  layer: number
  /** When it was made; of two on one layer, the later one shows the page. */
  since: number
  bounds: SlotBounds
  /** One length for both lower corners, or the left one and the right one. */
  bottomRadius?: string
  /** The page is laid out at this size instead of the slot's, in its middle; where it is larger, it is shown smaller. */
  renderedSize?: SurfaceSize
}

type Style = Partial<
  Record<'borderRadius' | 'height' | 'left' | 'opacity' | 'pointerEvents' | 'top' | 'visibility' | 'width' | 'zIndex' | 'scale', string>
>
export type PageStyles = { container: Style; element: Style }

/** The size of a page out of sight that no place has shown yet. */
const FIRST_SIZE: SurfaceSize = { width: 1280, height: 800 }
const TOPMOST = '2147483647'

const px = (value: number) => `${value}px`

export function frontmost<Owner>(claims: Iterable<[Owner, SlotClaim]>): [Owner, SlotClaim] | undefined {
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
    opacity: '1',
    pointerEvents: 'auto',
    top: px(bounds.y),
    visibility: 'visible',
    width: px(bounds.width),
    zIndex: String(layer),
  }
  const whole: Style = { borderRadius, height: '100%', left: '0px', scale: '1', top: '0px', width: '100%' }
  if (!renderedSize) return { container, element: whole }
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
  return { container, element }
}

/** A page is drawn whole, and sharp, when it is shown at two fifths of its size; what lies outside the window is not drawn. */
const SMALLEST_SCALE = 0.4

/** The most that a window can draw of one page. */
export const budgetOf = ({ width, height }: SurfaceSize): SurfaceSize => ({
  width: Math.floor(width / SMALLEST_SCALE),
  height: Math.floor(height / SMALLEST_SCALE),
})

/** What a page out of sight is laid out at, at most what the window can draw. */
export const parkedSize = (wanted: SurfaceSize = FIRST_SIZE, budget: SurfaceSize): SurfaceSize => ({
  width: Math.min(wanted.width, budget.width),
  height: Math.min(wanted.height, budget.height),
})

/**
 * Out of sight a page is laid out and goes on all the same, for agents and for the moment it comes back; only sleep stops that. The window
 * shows one dot of it: without a graphics card, ten pages that lie over each other would keep it at two frames a second. Pictures of the
 * page hold all of it.
 */
export function parkedStyles({ width, height }: SurfaceSize, isAsleep: boolean, window: SurfaceSize): PageStyles {
  const scale = Math.min(1, window.width / width, window.height / height)
  return {
    container: {
      borderRadius: '0px',
      height: '1px',
      left: '0px',
      opacity: '0.001',
      pointerEvents: 'none',
      top: '0px',
      visibility: isAsleep ? 'hidden' : 'visible',
      width: '1px',
      zIndex: TOPMOST,
    },
    element: { borderRadius: '0px', height: px(height), left: '0px', scale: String(scale), top: '0px', width: px(width) },
  }
}
