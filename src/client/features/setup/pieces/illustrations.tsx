/*
 * Draws miniature documents out of plain boxes and theme variables, for the setup pictures to
 * place. Each drawing has a fixed pixel size and fills one shared card, which clips whatever
 * passes its edge. The surrounding picture sets `--vignette-scale` to its own scale, and the card
 * divides its border and radius by that number. Nothing here holds state or positions itself in a
 * picture.
 */
import { FileText } from 'lucide-react'
import type { CSSProperties, ReactNode } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import { PHOTO } from '../setup-pictures.ts'

// Small pages that stand for a person's work, each in its size for a picture that is 560 wide.

/** A sheet of paper. Its edge and corners keep their size on screen, however far its picture is scaled. */
const IllustrationCard = ({ children, className }: { children?: ReactNode; className?: string }) => (
  <div
    className={cn(
      'relative overflow-hidden rounded-[calc(9px/var(--vignette-scale,1))] border-[length:calc(1px/var(--vignette-scale,1))] border-(--vignette-edge) bg-(--vignette-paper) shadow-md-soft',
      className,
    )}
  >
    {children}
  </div>
)

/**
 * Positioned from the card's corner, so it takes no room in the flow and needs the card's
 * `relative`. An inline `height` wins over the `h-1.5` class, which is how a caller gets a 4 px
 * bar.
 */
const Bar = ({ className, style }: { className?: string; style?: CSSProperties }) => (
  <div className={cn('absolute h-1.5 rounded-full bg-(--vignette-ink-faint)', className)} style={style} />
)

/** Draws lines of text. Each entry gives a line's vertical position and its width. */
const Lines = ({ at }: { at: readonly (readonly [top: number, width: number])[] }) =>
  at.map(([top, width]) => <Bar key={top} style={{ left: 12, top, width }} />)

const COLUMNS = [0, 1, 2, 3]

/**
 * Cells run row by row, so `cell % 4 === 0` is the first column, and cell 9 (2 × 4 + 1) is the
 * second column of the third row. The band takes 22 px and five rows of 17 px take 85, so the 107
 * px fit inside the card.
 */
export const SheetIllustration = () => (
  <IllustrationCard className="h-28 w-24">
    <div className="grid grid-cols-4 bg-(--vignette-band) px-2 py-2">
      {COLUMNS.map((column) => (
        <i className="h-1.5 w-3 rounded-full bg-(--vignette-ink)/50" key={column} />
      ))}
    </div>
    <div className="grid grid-cols-4">
      {Array.from({ length: 20 }, (_, cell) => (
        <div
          className={cn(
            'grid h-[17px] place-items-center border-r border-b border-(--vignette-edge)',
            cell % 4 === 0 && 'bg-(--vignette-paper-muted)',
            cell === 9 && 'rounded-xs border-0 outline-2 -outline-offset-1 outline-(--vignette-head)',
          )}
          key={cell}
        >
          <i className="h-1 w-3 rounded-full bg-(--vignette-ink-faint)" />
        </div>
      ))}
    </div>
  </IllustrationCard>
)

export const DocIllustration = () => (
  <IllustrationCard className="h-28 w-24">
    <Bar className="bg-warning" style={{ left: 12, top: 13, width: 20, height: 4 }} />
    <Bar className="h-2 bg-(--vignette-head)" style={{ left: 12, top: 23, width: 46 }} />
    <Lines
      at={[
        [42, 70],
        [54, 70],
        [66, 56],
        [78, 64],
      ]}
    />
  </IllustrationCard>
)

/**
 * The band, gap and banner end at 20 + 8 + 36 = 64 px, and the first line is at 74. The lines
 * don't follow the flow, so a taller banner needs new line positions.
 */
export const PageIllustration = () => (
  <IllustrationCard className="h-[104px] w-28">
    <div className="grid h-5 place-items-center bg-(--vignette-band)">
      <i className="h-2 w-16 rounded-full bg-(--vignette-paper)" />
    </div>
    <div className="mx-2.5 mt-2 h-9 rounded-[4px] bg-linear-to-b from-(--vignette-banner-top) to-(--vignette-banner-bottom)" />
    <Lines
      at={[
        [74, 58],
        [86, 76],
      ]}
    />
  </IllustrationCard>
)

/**
 * Heights are percentages of the fixed-height box. Each height is also the React key, so two equal
 * bars would clash, and the one at exactly 100 gets the accent colour.
 */
export const ChartIllustration = () => (
  <IllustrationCard className="h-28 w-24">
    <Bar className="bg-(--vignette-ink)" style={{ left: 12, top: 13, width: 44 }} />
    <Bar style={{ left: 12, top: 24, width: 30, height: 4 }} />
    <div className="absolute inset-x-3 bottom-3 flex h-14 items-end gap-1.5 border-b border-(--vignette-ink-faint)">
      {[46, 74, 60, 100, 84].map((height) => (
        <i
          className={cn('flex-1 rounded-t-[3px]', height === 100 ? 'bg-(--vignette-head)' : 'bg-(--vignette-ink-faint)')}
          key={height}
          style={{ height: `${height}%` }}
        />
      ))}
    </div>
  </IllustrationCard>
)

/**
 * The photo's radius is the card's minus the 6 px padding, which keeps both curves parallel.
 */
export const PhotoIllustration = () => (
  <IllustrationCard className="h-[92px] w-28 p-1.5">
    <img alt="" className="size-full rounded-[calc(9px/var(--vignette-scale,1)-6px)] object-cover" draggable={false} src={PHOTO} />
  </IllustrationCard>
)

export const PdfIllustration = () => (
  <IllustrationCard className="grid h-[104px] w-[84px] place-items-center">
    <FileText className="text-(--vignette-head)" size={44} strokeWidth={1.5} />
  </IllustrationCard>
)
