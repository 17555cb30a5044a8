import { Fragment } from 'react'

type FuzzyHighlightProps = {
  text: string
  /** The start and end of each match, in ascending order. Undefined if nothing matched. */
  ranges?: readonly number[]
  matchClassName?: string
}

/** A label in which the matches of a search are marked. */
export function FuzzyHighlight({ matchClassName = 'bg-transparent font-semibold text-foreground', ranges, text }: FuzzyHighlightProps) {
  if (!ranges) return text
  // Splitting at every offset gives unmatched and matched pieces in turns.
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
