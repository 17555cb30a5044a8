import { createContext, useContext, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'

/** The words of the latest search in the surrounding text, in lower case. */
export const SoughtWords = createContext('')

/**
 * Whether a long block is expanded. A search finds only what is drawn, so a block that holds its words opens by itself, until another
 * search. `hidden` returns the text that only the expanded block shows.
 */
export function useExpandedBlock(hidden: () => string | null | undefined): [boolean, (isExpanded: boolean) => void] {
  const words = useContext(SoughtWords)
  const [isExpanded, setExpanded] = useState(false)
  const isOpenedBySearch = useRef(false)
  const search = useEffectEvent(() => {
    const isFound = words !== '' && (hidden()?.toLowerCase().includes(words) ?? false)
    if (isFound === isExpanded || (isExpanded && !isOpenedBySearch.current)) return
    isOpenedBySearch.current = isFound
    setExpanded(isFound)
  })
  useLayoutEffect(() => search(), [words])
  return [
    isExpanded,
    (next) => {
      isOpenedBySearch.current = false
      setExpanded(next)
    },
  ]
}
