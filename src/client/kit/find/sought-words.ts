import { foldText } from '@tesselwick/shared/folding.ts'
import { createContext, useContext, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'

/** A search for words, which are folded. */
export type Search = { words: string }

export const NO_SEARCH: Search = { words: '' }

/** The latest search in the surrounding text. Each one is a new object, even for the same words, because the text may have grown. */
export const LatestSearch = createContext(NO_SEARCH)

/**
 * Whether a long block is expanded. A search finds only what is drawn, so a block that holds its words opens by itself, until another
 * search. `hidden` returns the text that only the expanded block shows.
 */
export function useExpandedBlock(hidden: () => string | null | undefined): [boolean, (isExpanded: boolean) => void] {
  const latest = useContext(LatestSearch)
  const [isExpanded, setExpanded] = useState(false)
  const isOpenedBySearch = useRef(false)
  const search = useEffectEvent(({ words }: Search) => {
    const isFound = words !== '' && foldText(hidden() ?? '').includes(words)
    if (isFound === isExpanded || (isExpanded && !isOpenedBySearch.current)) return
    isOpenedBySearch.current = isFound
    setExpanded(isFound)
  })
  useLayoutEffect(() => search(latest), [latest])
  return [
    isExpanded,
    (next) => {
      isOpenedBySearch.current = false
      setExpanded(next)
    },
  ]
}
