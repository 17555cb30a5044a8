export type MarkPiece = {
  name: 'bloom' | 'echo' | 'ring' | 'left' | 'right'
  /** The radius at which its element is drawn, before it is scaled. */
  drawn: number
  /** How it stands while nothing moves, which is the level pair. */
  still: { opacity?: number; transform: string }
}

export const DOT_DRAWN_RADIUS = 5
export const ROUND_DRAWN_RADIUS = 10
/** The radius of a ring that begins. */
export const RESTING_RADIUS = 4.6
/** How far from the middle each dot of the pair stands, and how large it is. */
export const APART = 4
export const PAIR = 2.8

export const placed = (scale: number, x = 0, y = 0) => `translate(${x.toFixed(2)}px, ${y.toFixed(2)}px) scale(${scale.toFixed(3)})`

const UNSEEN = { opacity: 0, transform: placed(RESTING_RADIUS / ROUND_DRAWN_RADIUS) }
const DOT_SCALE = PAIR / DOT_DRAWN_RADIUS

/** The elements of the working mark's box, from the back. */
export const WORKING_MARK_PIECES: readonly MarkPiece[] = [
  { name: 'bloom', drawn: ROUND_DRAWN_RADIUS, still: UNSEEN },
  { name: 'echo', drawn: ROUND_DRAWN_RADIUS, still: UNSEEN },
  { name: 'ring', drawn: ROUND_DRAWN_RADIUS, still: UNSEEN },
  { name: 'left', drawn: DOT_DRAWN_RADIUS, still: { transform: placed(DOT_SCALE, -APART) } },
  { name: 'right', drawn: DOT_DRAWN_RADIUS, still: { transform: placed(DOT_SCALE, APART) } },
]
