/*
 * Shows one scrollable text of 60 paragraphs at a time, controlled from outside React. The
 * functions on `window` write to two atoms in the default store, and the components render from
 * these. Each `show` replaces the whole state, so an option that is left out returns to its
 * default.
 */
import { atom, getDefaultStore, useAtomValue } from 'jotai'
import { useLayoutEffect, useRef } from 'react'
import { flushSync } from 'react-dom'
import { ActiveTabProvider } from '../../../kit/hooks/active-tab.ts'
import { holdLine } from './held-line.ts'
import { useLeftPlace } from './left-place.ts'

type Shown = { tab: string; thing: string; hasNews?: boolean; isHeld?: boolean; isLate?: boolean; width?: number; zoom?: number }
const shownAtom = atom<Shown>()
const loadedAtom = atom(false)
const store = getDefaultStore()
// `flushSync` makes React commit before `show` returns, so by then the old text has noted its
// place and the new one is mounted.
Object.assign(window, {
  show: (shown: Shown) =>
    flushSync(() => {
      store.set(loadedAtom, !shown.isLate)
      store.set(shownAtom, shown)
    }),
  load: () => store.set(loadedAtom, true),
})

/** One text of a tab at a time, each as long as the others. */
export function Places() {
  const shown = useAtomValue(shownAtom)
  if (!shown) return <div />
  // The key remounts the text for another tab or thing, while a new width or zoom keeps the same
  // element and its held line.
  return (
    <ActiveTabProvider value={{ id: shown.tab, isActive: true }}>
      <Text {...shown} key={`${shown.tab} ${shown.thing}`} />
    </ActiveTabProvider>
  )
}

function Text({ hasNews = false, isHeld = false, thing, width = 600, zoom = 1 }: Shown) {
  const root = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => (isHeld && root.current ? holdLine(root.current) : undefined), [isHeld])
  useLeftPlace({ hasNews, root, thing })
  return (
    <div className="h-100 overflow-auto" data-text="" ref={root} style={{ width, zoom }}>
      <div className={isHeld ? '[&>p]:[content-visibility:auto] [&>p]:[contain-intrinsic-size:auto_1em]' : ''} data-prose="">
        {useAtomValue(loadedAtom) && Array.from({ length: 60 }, (_, index) => <p key={index}>{`${thing} ${index} `.repeat(30)}</p>)}
      </div>
    </div>
  )
}
