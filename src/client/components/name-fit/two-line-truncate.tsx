import { cn } from '../../lib/cn.ts'
import { fitTwoLines } from './fit-name.ts'
import type { Font } from './text-width.ts'
import { asOneLine, FIT_BOX, FIT_LINE } from './fit-box.ts'
import { useFit } from './use-fit.ts'

type TwoLineTruncateProps = {
  className?: string
  /** Keeps a file's extension in sight. */
  extension?: boolean
  text: string
}

/** A name under an icon: on two lines where one is too short, the second without letters from its middle. */
export function TwoLineTruncate({ className, extension = false, text: name }: TwoLineTruncateProps) {
  const text = asOneLine(name)
  const { box, lines } = useFit(text, extension ? fitFile : fitPlain)
  const isWhole = lines.length === 1
  return (
    <span className={cn(FIT_BOX, className)} data-text={text} ref={box}>
      <span className="min-w-0">
        {lines.map((line, index) => (
          <span aria-hidden={!isWhole || undefined} className={FIT_LINE} data-fit-line={isWhole ? '' : undefined} key={index}>
            {line}
          </span>
        ))}
      </span>
      {!isWhole && <span className="sr-only">{text}</span>}
    </span>
  )
}

const fitFile = (text: string, width: number, font: Font) => fitTwoLines(text, width, font, { extension: true })
const fitPlain = (text: string, width: number, font: Font) => fitTwoLines(text, width, font)
