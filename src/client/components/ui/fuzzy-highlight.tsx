import { Fragment } from 'react'

type FuzzyHighlightProps = {
  text: string
  /** Where matched runs begin and end, in pairs that rise. Absent when nothing matched. */
  ranges?: readonly number[]
  matchClassName?: string
}

/** A label with what a search matched marked in it. */
export function FuzzyHighlight({ matchClassName = 'bg-transparent font-semibold text-foreground', ranges, text }: FuzzyHighlightProps) {
  if (!ranges) return text
  // Cut at every offset, the pieces are by turns unmatched and matched.
  const cuts = [0, ...ranges, text.length]
  return cuts.slice(1).map((end, index) => {
    const piece = text.slice(cuts[index], end)
    return index % 2 ? (
      <mark className={matchClassName} key={index}>
        {piece}
      </mark>
    ) : (
      <Fragment key={index}>{piece}</Fragment>
    )
  })
}
