import type { ReactNode } from 'react'
import { cn } from '../tools/cn.ts'
import { cutOf, fitMiddle } from './fit-name.ts'
import type { Font } from './text-width.ts'
import { asOneLine, FIT_BOX, FIT_LINE, type KnownRoom } from './fit-box.ts'
import { useFit } from './use-fit.ts'

type MiddleTruncateProps = {
  className?: string
  /** Keeps a file's extension in sight. */
  extension?: boolean
  /** Renders a part of the text, for marking parts of a name. `start` is its position in the whole text. */
  renderText?: (piece: string, start: number) => ReactNode
  /** If given, nothing is measured in the page. Use it for rows that appear by the hundred while scrolling. */
  room?: KnownRoom
  text: string
}

/** A name on one line. If there isn't enough space, it is shortened in the middle. */
export function MiddleTruncate({ room, text: name, ...props }: MiddleTruncateProps) {
  const text = asOneLine(name)
  return room ? <InKnownRoom room={room} text={text} {...props} /> : <Measured text={text} {...props} />
}

function Measured({ className, extension, renderText, text }: MiddleTruncateProps) {
  const { box, lines } = useFit(text, extension ? fitFile : fitPlain)
  return (
    <span className={cn(FIT_BOX, className)} data-text={text} ref={box}>
      <Line line={lines[0]} renderText={renderText} text={text} />
    </span>
  )
}

const InKnownRoom = ({ className, extension, renderText, room, text }: MiddleTruncateProps & { room: KnownRoom }) => (
  <span className={cn('relative block min-w-0', className)}>
    <Line line={fitMiddle(text, room.width, room.font, { extension })} renderText={renderText} text={text} />
  </span>
)

function Line({ line, renderText = plainly, text }: Pick<MiddleTruncateProps, 'renderText' | 'text'> & { line: string }) {
  const cut = cutOf(text, line)
  return (
    <>
      <span aria-hidden={cut && true} className={FIT_LINE} data-fit-line={cut ? undefined : ''}>
        {cut ? (
          <>
            {renderText(text.slice(0, cut.head), 0)}…{cut.tail < text.length && renderText(text.slice(cut.tail), cut.tail)}
          </>
        ) : (
          renderText(text, 0)
        )}
      </span>
      {cut && <span className="sr-only">{text}</span>}
    </>
  )
}

const plainly = (piece: string) => piece
const fitFile = (text: string, width: number, font: Font) => [fitMiddle(text, width, font, { extension: true })]
const fitPlain = (text: string, width: number, font: Font) => [fitMiddle(text, width, font)]
