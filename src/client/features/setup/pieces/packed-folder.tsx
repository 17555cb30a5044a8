/*
 * Stacks the folder from back to front by element order: shadow, back, pages, and then the front
 * with the logo, which covers the lower part of the pages. The pages and the logo carry piece
 * names, and `useHeroPieces` uses those to fly them in from the previous picture when both pages
 * share it. Until the images are decoded, CSS animations inside the picture stay paused.
 */
import { useRef, type CSSProperties, type ReactNode } from 'react'
import { TesselwickGlyph } from '../../../kit/ui/glyph-button.tsx'
import { FOLDER_BACK, FOLDER_FRONT, FOLDER_SHADOW } from '../setup-pictures.ts'
import { ChartIllustration, DocIllustration, PageIllustration, SheetIllustration } from './illustrations.tsx'
import { useHeroPieces, useSetupPictureEntrance } from './picture-entrance.ts'
import { Tilted } from './tilted.tsx'

/** The pages are drawn for a picture that is 560 wide, and are scaled down here. */
const PAGE_SCALE = 0.875

/**
 * `left` and `top` are in the folder's own pixels, because each page scales from its top left
 * corner. `name` must equal the piece's name in the other picture, or the page fades in instead of
 * flying.
 */
type Packed = { name: string; page: ReactNode; rotate: number; left: number; top: number }
/**
 * Later pages lie over earlier ones, and the order also staggers the flights by 25 ms each. The
 * doc is 112 × 0.875 = 98 px tall, so before its tilt it ends at 106, behind the front that starts
 * at 82.
 */
const PACKED: readonly Packed[] = [
  { name: 'sheet', page: <SheetIllustration />, rotate: -9, left: 8, top: 38 },
  { name: 'chart', page: <ChartIllustration />, rotate: 10, left: 106, top: 34 },
  { name: 'page', page: <PageIllustration />, rotate: -3, left: 34, top: 14 },
  { name: 'doc', page: <DocIllustration />, rotate: 5, left: 78, top: 8 },
]

const ART = 'absolute max-w-none'

/** The folder for the person's work, containing the pages that Welcome has shown. */
export function PackedFolder() {
  const picture = useRef<HTMLDivElement>(null)
  const isMorphing = useHeroPieces(picture)
  return (
    <div aria-hidden className={useSetupPictureEntrance()} ref={picture}>
      <div className="relative h-[168px] w-49">
        <img alt="" className={ART} draggable={false} src={FOLDER_SHADOW} style={{ left: 18, top: 144 }} />
        <img alt="" className={ART} draggable={false} src={FOLDER_BACK} style={{ left: 0, top: 44 }} />
        {PACKED.map(({ left, name, page, rotate, top }) => (
          <div
            className="absolute origin-top-left"
            key={name}
            style={{ left, top, scale: PAGE_SCALE, '--vignette-scale': PAGE_SCALE } as CSSProperties}
          >
            <Tilted morph={isMorphing} name={name} rotate={rotate}>
              {page}
            </Tilted>
          </div>
        ))}
        <div className="absolute" style={{ left: 0, top: 82 }}>
          <img alt="" className="max-w-none drop-shadow-[0_-1px_3px_oklch(var(--shade)/18%)]" draggable={false} src={FOLDER_FRONT} />
          <div className="absolute text-brand-foreground/92" data-hero-piece="mark" style={{ left: 81, top: 23, width: 34, height: 34 }}>
            <TesselwickGlyph size={34} />
          </div>
        </div>
      </div>
    </div>
  )
}
