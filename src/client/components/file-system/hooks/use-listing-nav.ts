import { useLayoutEffect, useRef, type RefObject } from 'react'
import type { ListingNav } from '../contracts.ts'

/** Hands the listing the rows of the view on screen and its answers to the arrows. The view that was drawn last has the keys. */
export function useListingNav(navRef: RefObject<ListingNav | null>, nav: ListingNav): void {
  const last = useRef<ListingNav>(null)
  useLayoutEffect(() => {
    navRef.current = nav
    last.current = nav
  })
  useLayoutEffect(
    () => () => {
      if (navRef.current === last.current) navRef.current = null
    },
    [navRef],
  )
}
