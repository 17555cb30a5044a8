export type MarkPiece = {
  name: 'bloom' | 'echo' | 'ring' | 'left' | 'right'
  /** The radius at which the element is drawn before it is scaled. */
  drawn: number
  /** The piece's style when nothing moves. At rest, the mark shows two level dots. */
  still: { opacity?: number; transform: string }
}

export const DOT_DRAWN_RADIUS = 5
export const ROUND_DRAWN_RADIUS = 10
/** The radius at which a ring starts. */
export const RESTING_RADIUS = 4.6
/** The distance of each of the two dots from the centre, and their radius. */
export const APART = 4
export const PAIR = 2.8

export const placed = (scale: number, x = 0, y = 0) => `translate(${x.toFixed(2)}px, ${y.toFixed(2)}px) scale(${scale.toFixed(3)})`

const UNSEEN = { opacity: 0, transform: placed(RESTING_RADIUS / ROUND_DRAWN_RADIUS) }
const DOT_SCALE = PAIR / DOT_DRAWN_RADIUS

/** The elements in the working mark's box, from back to front. */
export const WORKING_MARK_PIECES: readonly MarkPiece[] = [
  { name: 'bloom', drawn: ROUND_DRAWN_RADIUS, still: UNSEEN },
  { name: 'echo', drawn: ROUND_DRAWN_RADIUS, still: UNSEEN },
  { name: 'ring', drawn: ROUND_DRAWN_RADIUS, still: UNSEEN },
  { name: 'left', drawn: DOT_DRAWN_RADIUS, still: { transform: placed(DOT_SCALE, -APART) } },
  { name: 'right', drawn: DOT_DRAWN_RADIUS, still: { transform: placed(DOT_SCALE, APART) } },
]
