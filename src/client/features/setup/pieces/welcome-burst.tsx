/*
 * Lays out a picture in a space of 560 by 196 and then shrinks it as a whole, so positions and
 * page sizes stay in unscaled pixels. Without a shared previous picture, the pages burst from the
 * centre, where the logo covers them. With one, `useHeroPieces` flies the named pieces in, and
 * both the burst and the logo's own entrance are left out.
 */
import { useRef, type CSSProperties, type ReactNode } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import { BrandMark } from '../../../kit/ui/brand-mark.tsx'
import {
  ChartIllustration,
  DocIllustration,
  PageIllustration,
  PdfIllustration,
  PhotoIllustration,
  SheetIllustration,
} from './illustrations.tsx'
import { useHeroPieces, useSetupPictureEntrance } from './picture-entrance.ts'
import { Tilted } from './tilted.tsx'

/**
 * A CSS scale doesn't change layout, so the outer box reserves the scaled size itself: 560 × 0.765
 * = 428.4 px wide.
 */
const SCALE = 0.765
const [WIDTH, HEIGHT] = [560, 196]
const MARK_PX = 104

/**
 * `width` and `height` only serve to find the page's centre for the burst. They must match the
 * size classes of its illustration, or the page starts off centre.
 */
type Spot = { name: string; page: ReactNode; rotate: number; left: number; top: number; width: number; height: number }
/**
 * The order sets both the overlap and the burst delay, from 180 ms for the sheet to 380 ms for the
 * chart. The sheet's centre is at 14 + 48 = 62, so its `--burst-x` is 280 − 62 = 218px, and its
 * `--burst-y` is 98 − 56 − 56 = -14px.
 */
const SPOTS: readonly Spot[] = [
  { name: 'sheet', page: <SheetIllustration />, rotate: -11, left: 14, top: 56, width: 96, height: 112 },
  { name: 'pdf', page: <PdfIllustration />, rotate: 11, left: 460, top: 60, width: 84, height: 104 },
  { name: 'page', page: <PageIllustration />, rotate: -5, left: 84, top: 8, width: 112, height: 104 },
  { name: 'photo', page: <PhotoIllustration />, rotate: 6, left: 368, top: 10, width: 112, height: 92 },
  { name: 'doc', page: <DocIllustration />, rotate: 4, left: 138, top: 80, width: 96, height: 112 },
  { name: 'chart', page: <ChartIllustration />, rotate: -4, left: 330, top: 80, width: 96, height: 112 },
]

/** Every page starts behind the logo. */
const burstOf = ({ height, left, top, width }: Spot, index: number): CSSProperties =>
  ({
    '--burst-x': `${WIDTH / 2 - left - width / 2}px`,
    '--burst-y': `${HEIGHT / 2 - top - height / 2}px`,
    animationDelay: `${180 + index * 40}ms`,
  }) as CSSProperties

/** The app's logo, surrounded by the pages that stand for a person's work. */
export function WelcomeBurst() {
  const picture = useRef<HTMLDivElement>(null)
  // The flight moves a piece's outer element and the burst its inner one, so without this flag
  // both would play at once.
  const isMorphing = useHeroPieces(picture)
  const entrance = useSetupPictureEntrance()
  return (
    <div aria-hidden className={cn('relative', entrance)} ref={picture} style={{ width: WIDTH * SCALE, height: HEIGHT * SCALE }}>
      <div
        className="absolute top-0 left-0 origin-top-left"
        style={{ width: WIDTH, height: HEIGHT, scale: SCALE, '--vignette-scale': SCALE } as CSSProperties}
      >
        {SPOTS.map((spot, index) => (
          <div className="absolute" key={spot.name} style={{ left: spot.left, top: spot.top }}>
            <Tilted burst={burstOf(spot, index)} morph={isMorphing} name={spot.name} rotate={spot.rotate}>
              {spot.page}
            </Tilted>
          </div>
        ))}
        <div
          className="absolute"
          data-hero-piece="mark"
          style={{ left: (WIDTH - MARK_PX) / 2, top: (HEIGHT - MARK_PX) / 2, width: MARK_PX, height: MARK_PX }}
        >
          {/* The mark is partly transparent. This background hides the burst behind it. */}
          <div className={cn('relative size-full', !isMorphing && 'setup-mark-in')}>
            <div className="absolute inset-[9%] rounded-[21%] bg-shell shadow-xl-soft" />
            <BrandMark className="relative" size={MARK_PX} />
          </div>
        </div>
      </div>
    </div>
  )
}
