/** How long a piece takes to fly from its place in the previous picture to its new one. */
const FLY_MS = 650
/** The delay between one piece and the next. */
const STAGGER_MS = 25
/** Overshoots slightly, and then settles. */
const FLY_EASING = 'cubic-bezier(0.32, 1.15, 0.5, 1)'
const FADE_MS = 400
/** New pieces appear once the others are moving. */
const FADE_AFTER_MS = 200

/** The bounds of a piece's visible shape on screen, because some are in a box that is larger than they are. */
const boxOf = (root: ParentNode, name: string, piece: Element): DOMRect =>
  (root.querySelector(`[data-hero-box="${name}"]`) ?? piece).getBoundingClientRect()

const piecesOf = (root: ParentNode) => Array.from(root.querySelectorAll<HTMLElement>('[data-hero-piece]'))
const nameOf = (piece: HTMLElement) => piece.dataset.heroPiece ?? ''
const tiltOf = (piece: HTMLElement) => Number(piece.dataset.rotate ?? 0)
const middleOf = ({ height, left, top, width }: DOMRect) => ({ x: left + width / 2, y: top + height / 2 })

/**
 * Animates the pieces of a picture from their places in the previous one. Call it before the first paint, so that no frame shows a piece
 * twice.
 */
export function flyPieces(root: HTMLElement, before: HTMLElement): void {
  const pieces = piecesOf(root)
  const earlier = Map.groupBy(piecesOf(before), nameOf)
  const names = [...new Set(pieces.map(nameOf))]
  // Everything is measured before anything moves.
  const flights = pieces.map((piece) => {
    const name = nameOf(piece)
    const source = earlier.get(name)?.[0]
    return { piece, delay: names.indexOf(name) * STAGGER_MS, from: source && flightFrom({ before, name, piece, root, source }) }
  })
  for (const { delay, from, piece } of flights) {
    if (from) {
      piece.style.transformOrigin = from.origin
      const frames = [{ transform: from.transform }, { transform: 'none' }]
      const flight = piece.animate(frames, { delay, duration: FLY_MS, easing: FLY_EASING, fill: 'backwards' })
      flight.onfinish = () => piece.style.removeProperty('transform-origin')
    } else {
      const frames = [
        { opacity: 0, transform: 'scale(0.6)' },
        { opacity: 1, transform: 'none' },
      ]
      piece.animate(frames, { delay: delay + FADE_AFTER_MS, duration: FADE_MS, easing: FLY_EASING, fill: 'backwards' })
    }
  }
  for (const name of names) for (const source of earlier.get(name) ?? []) source.style.visibility = 'hidden'
}

type Flight = { before: HTMLElement; name: string; piece: HTMLElement; root: HTMLElement; source: HTMLElement }

function flightFrom({ before, name, piece, root, source }: Flight): { origin: string; transform: string } | undefined {
  const own = piece.getBoundingClientRect()
  const target = boxOf(root, name, piece)
  const start = boxOf(before, name, source)
  if (!own.width || !target.width) return undefined
  // Converts pixels on screen to the piece's own, which removes the picture's scale and the window's zoom.
  const factor = piece.offsetWidth / own.width
  const [from, to] = [middleOf(start), middleOf(target)]
  const offset = `${(from.x - to.x) * factor}px, ${(from.y - to.y) * factor}px`
  return {
    origin: `${(to.x - own.left) * factor}px ${(to.y - own.top) * factor}px`,
    transform: `translate(${offset}) scale(${start.width / target.width}) rotate(${tiltOf(source) - tiltOf(piece)}deg)`,
  }
}
