/*
 * Draws a name on one or two lines. With a known room, the lines are computed while rendering.
 * Otherwise `useFit` measures the drawn text and renders again with the lines that fit. If there
 * are two, screen readers get the full text from a separate copy.
 */
import { cn } from '../tools/cn.ts'
import { fitTwoLines } from './fit-name.ts'
import type { Font } from './text-width.ts'
import { asOneLine, FIT_BOX, FIT_LINE, type KnownRoom } from './fit-box.ts'
import { useFit } from './use-fit.ts'

type TwoLineTruncateProps = {
  className?: string
  /** Keeps a file's extension in sight. */
  extension?: boolean
  /** If given, nothing is measured in the page. */
  room?: KnownRoom
  text: string
}

/** A name below an icon. It takes two lines if one isn't enough, and the second is shortened in the middle. */
export function TwoLineTruncate({ room, text: name, ...props }: TwoLineTruncateProps) {
  const text = asOneLine(name)
  return room ? <InKnownRoom room={room} text={text} {...props} /> : <Measured text={text} {...props} />
}

function Measured({ className, extension, text }: TwoLineTruncateProps) {
  const { box, lines } = useFit(text, extension ? fitFile : fitPlain)
  return (
    <span className={cn(FIT_BOX, className)} data-text={text} ref={box}>
      <span className="min-w-0">
        <Lines lines={lines} />
      </span>
      {lines.length > 1 && <span className="sr-only">{text}</span>}
    </span>
  )
}

function InKnownRoom({ className, extension, room, text }: TwoLineTruncateProps & { room: KnownRoom }) {
  const lines = fitTwoLines(text, room.width, room.font, { extension })
  return (
    <span className={cn('relative block min-w-0', className)}>
      <Lines lines={lines} />
      {lines.length > 1 && <span className="sr-only">{text}</span>}
    </span>
  )
}

/**
 * A single line has `data-fit-line`, by which `useFit` finds the text to measure. With the index
 * as key, the first line stays the same element when a name is split, so the width observer keeps
 * following it.
 */
const Lines = ({ lines }: { lines: readonly string[] }) =>
  lines.map((line, index) => (
    <span aria-hidden={lines.length > 1 || undefined} className={FIT_LINE} data-fit-line={lines.length > 1 ? undefined : ''} key={index}>
      {line}
    </span>
  ))

/**
 * Defined once, outside the component, because the effect in `useFit` depends on `fit`: a new
 * function on each render would run it again each time.
 */
const fitFile = (text: string, width: number, font: Font) => fitTwoLines(text, width, font, { extension: true })
const fitPlain = (text: string, width: number, font: Font) => fitTwoLines(text, width, font)
