import type { ReactNode } from 'react'
import { cn } from '../../lib/cn.ts'
import { cutOf, fitMiddle } from './fit-name.ts'
import type { Font } from './text-width.ts'
import { asOneLine, FIT_BOX, FIT_LINE } from './fit-box.ts'
import { useFit } from './use-fit.ts'

type MiddleTruncateProps = {
  className?: string
  /** Keeps a file's extension in sight. */
  extension?: boolean
  /** Draws a piece of the text that begins at `start` in the whole, for marking up parts of a name. */
  renderText?: (piece: string, start: number) => ReactNode
  text: string
}

/** A name on one line, without letters from its middle where it has no room. */
export function MiddleTruncate({ className, extension = false, renderText = plainly, text: name }: MiddleTruncateProps) {
  const text = asOneLine(name)
  const { box, lines } = useFit(text, extension ? fitFile : fitPlain)
  const cut = cutOf(text, lines[0])
  return (
    <span className={cn(FIT_BOX, className)} data-text={text} ref={box}>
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
    </span>
  )
}

const plainly = (piece: string) => piece
const fitFile = (text: string, width: number, font: Font) => [fitMiddle(text, width, font, { extension: true })]
const fitPlain = (text: string, width: number, font: Font) => [fitMiddle(text, width, font)]
