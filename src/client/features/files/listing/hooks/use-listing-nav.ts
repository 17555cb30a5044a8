import { useLayoutEffect, useRef, type RefObject } from 'react'
import type { ListingNav } from '../contracts.ts'

/** Publishes the current view's rows and key handling to the listing. The view that rendered last handles the keys. */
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
