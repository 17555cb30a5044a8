import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import { useCallback, useLayoutEffect, useRef, useState, type ReactNode } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import { fitMiddle } from '../../../kit/name-fit/fit-name.ts'
import { layoutWidth, observeWidth } from '../../../kit/name-fit/layout-width.ts'
import { fontOf, textWidth, type Font } from '../../../kit/name-fit/text-width.ts'
import { fitPointed, fitTrail, hiddenWidth, type CrumbFit, type CrumbSize, type TrailRoom } from './fit-trail.ts'

type FoldingTrailProps = {
  className?: string
  /** Whether to cut a long part at its end instead of in its middle. */
  cutsAtEnd?: (index: number) => boolean
  /** The icon for folded parts that have none of their own. Without either, a part never folds. */
  foldMark?: ReactNode
  /** The style of a part, including the space around it. Whatever `wrapPart` adds must not take any space. */
  labelClassName?: string | ((index: number) => string)
  labels: readonly string[]
  marks?: readonly ReactNode[]
  /** How many pixels to keep free at the end of the trail. */
  reserve?: number
  separator: ReactNode
  trail: string
  /** Wraps a part in a button, a menu or plain text. */
  wrapPart?: (content: ReactNode, index: number) => ReactNode
}

type Measured = Pick<TrailRoom, 'floor' | 'separator' | 'width'> & { fonts: Font[]; sizes: CrumbSize[]; trail: string }
/** `moving` lists the parts whose width changes because of it. Only valid for the trail and width at which it was set. */
type Pointed = { index?: number; moving: readonly number[]; trail: string; width?: number }

const WHOLE: CrumbFit = { kind: 'whole' }
/** The smallest width of a shortened name, in multiples of the font size. */
const FLOOR_EMS = 4
const USUAL_FONT_SIZE = 13
/** Rounded widths can add up to slightly more than the total. */
const TOLERANCE = 0.25
/** Space left free in a shortened name, because layouts round. */
const SLACK = 0.5
/** The space between icon and name, in pixels. */
const GAP = 4

const ROW = 'flex w-max items-center'

/** Shows a trail of names on one line. Pointing at a part shows its whole name, without moving the parts before it. */
export function FoldingTrail(props: FoldingTrailProps) {
  const { className, cutsAtEnd, foldMark, labelClassName, labels, marks = [], reserve = 0, separator, trail, wrapPart = asItIs } = props
  const { box, copy, measured } = useMeasured(labels, trail)
  const [pointed, setPointed] = useState<Pointed>()
  const last = labels.length - 1
  const room = measured && { ...measured, reserve }
  // The direct parent always says its name: a row of nameless folders tells nothing.
  const hasMark = labels.map((_, index) => Boolean(marks[index] || (foldMark && index !== last - 1)))
  const fits = room ? fitTrail(room.sizes, { ...room, hasMark }) : undefined

  const held = pointed?.trail === trail ? pointed : undefined
  // The last part already has all the remaining space.
  const at = held?.index === last ? undefined : held?.index
  const shown = room && fits && at !== undefined ? fitPointed(fits, room.sizes, at, room) : fits
  // After a resize, don't animate.
  const moving = held?.width === measured?.width ? (held?.moving ?? []) : []
  const point = (index?: number) => {
    if (index === held?.index) return
    const parts = [held?.index, index, last].filter((part) => part !== undefined)
    setPointed({ ...(index !== undefined && { index }), moving: parts, trail, ...(measured && { width: measured.width }) })
  }

  // If not even the icons fit, hide the first parts: the last name is the one that says where the person is.
  const hidden = room && fits ? hiddenWidth(fits, room.sizes, room) : 0

  const classOf = (index: number) =>
    cn('flex shrink-0 items-center', typeof labelClassName === 'function' ? labelClassName(index) : labelClassName)
  return (
    <span
      className={cn('inline-grid max-w-full min-w-0 grid-cols-[minmax(0,max-content)] overflow-x-clip', className)}
      data-slot="folding-trail"
      onBlur={() => point()}
      onPointerLeave={() => point()}
      ref={box}
    >
      {/* An invisible copy for measuring. It also gives the trail its natural width. */}
      <span aria-hidden className={cn(ROW, 'invisible h-0 overflow-y-clip')} inert ref={copy} style={{ paddingInlineEnd: reserve }}>
        {labels.map((label, index) => (
          <span className="contents" key={index}>
            {index > 0 && <span data-separator>{separator}</span>}
            <span className={classOf(index)} data-crumb>
              {marks[index] && <span className="flex shrink-0">{marks[index]}</span>}
              <span className="whitespace-pre" data-name style={{ marginInlineStart: marks[index] ? GAP : 0 }}>
                {label}
              </span>
            </span>
          </span>
        ))}
        {foldMark && (
          <span className="absolute" data-fold-mark>
            {foldMark}
          </span>
        )}
      </span>
      <span className={ROW} style={{ marginInlineStart: -hidden }}>
        {labels.map((label, index) => (
          <span
            className="flex shrink-0 items-center"
            data-part
            key={index}
            onFocus={() => point(index)}
            onPointerEnter={() => point(index)}
          >
            {index > 0 && <span className="flex shrink-0 items-center">{separator}</span>}
            {wrapPart(
              <span className={classOf(index)}>
                <Part
                  cutsAtEnd={cutsAtEnd?.(index) ?? false}
                  fit={shown?.[index] ?? WHOLE}
                  font={measured?.fonts[index]}
                  isMoving={moving.includes(index)}
                  isPointed={index === at}
                  label={label}
                  mark={marks[index] || (fits?.[index].kind === 'folded' && foldMark)}
                  name={measured?.sizes[index].name}
                />
              </span>,
              index,
            )}
          </span>
        ))}
      </span>
    </span>
  )
}

type PartProps = {
  cutsAtEnd: boolean
  fit: CrumbFit
  font?: Font
  isMoving: boolean
  isPointed: boolean
  label: string
  mark: ReactNode
  /** The width of the whole name, once it is measured. */
  name?: number
}

function Part({ cutsAtEnd, fit, font, isMoving, isPointed, label, mark, name }: PartProps) {
  const isFolded = fit.kind === 'folded' && !isPointed
  const isCut = fit.kind === 'cut' && !isPointed
  // If the page draws a name slightly wider than measured, scale the shortened one accordingly.
  const scale = (name && font && name / textWidth(label, font)) || 1
  const cut = isCut && font && !cutsAtEnd ? fitMiddle(label, (fit.width - SLACK) / scale, font) : undefined
  const text = isFolded ? '' : (cut ?? label)
  // Use the width of the shortened text, so that the next part follows directly.
  const width = isFolded ? 0 : isCut ? Math.min(fit.width, cut && font ? textWidth(cut, font) * scale + SLACK : fit.width) : name
  return (
    <>
      {mark && <span className="flex shrink-0">{mark}</span>}
      <span
        aria-hidden={text !== label || undefined}
        className={cn(
          'shrink-0 overflow-x-clip whitespace-pre',
          isCut && cutsAtEnd && 'text-ellipsis',
          isMoving && 'transition-[width,margin] duration-(--time-settle) ease-out',
        )}
        style={{ marginInlineStart: mark && !isFolded ? GAP : 0, width }}
      >
        {text}
      </span>
      {text !== label && <span className="sr-only">{label}</span>}
    </>
  )
}

const asItIs = (content: ReactNode) => content

/** Measures the hidden copy before the trail is painted, and again whenever its names, fonts or available width change. */
function useMeasured(labels: readonly string[], trail: string) {
  const box = useRef<HTMLSpanElement>(null)
  const copy = useRef<HTMLSpanElement>(null)
  const [measured, setMeasured] = useState<Measured>()
  const words = labels.join('\n')
  const measure = useCallback(() => {
    if (!box.current || !copy.current) return
    const next = { ...measuredIn(copy.current), trail, width: layoutWidth(box.current) + TOLERANCE }
    setMeasured((last) => (deepEqual(last, next) ? last : next))
  }, [trail])
  useLayoutEffect(measure, [measure, words])
  useLayoutEffect(() => {
    const ends = [box.current, copy.current].map((element) => element && observeWidth(element, measure))
    return () => ends.forEach((end) => end?.())
  }, [measure])
  // Draw everything at full width until this trail has been measured.
  return { box, copy, measured: measured?.trail === trail && measured.sizes.length === labels.length ? measured : undefined }
}

function measuredIn(copy: HTMLElement): Omit<Measured, 'trail' | 'width'> {
  const find = (selector: string, within: Element = copy) => within.querySelector(selector)
  const separator = find('[data-separator]')
  const folded = find('[data-fold-mark]')
  const foldMark = folded ? layoutWidth(folded) : undefined
  const crumbs = Array.from(copy.querySelectorAll('[data-crumb]'), (crumb) => {
    const element = find('[data-name]', crumb)!
    const name = layoutWidth(element)
    const hasMark = element.previousElementSibling !== null
    const gap = hasMark || foldMark !== undefined ? GAP : 0
    const markOnly = layoutWidth(crumb) - name - (hasMark ? GAP : 0)
    return { font: fontOf(element), size: { name, gap, markOnly, ...(!hasMark && foldMark !== undefined && { foldMark }) } }
  })
  return {
    floor: FLOOR_EMS * (Number.parseFloat(getComputedStyle(copy).fontSize) || USUAL_FONT_SIZE),
    fonts: crumbs.map(({ font }) => font),
    separator: separator ? layoutWidth(separator) : 0,
    sizes: crumbs.map(({ size }) => size),
  }
}
