import { atom, getDefaultStore, useAtomValue } from 'jotai'
import { useRef } from 'react'
import { ActiveTabProvider } from '../../../kit/hooks/active-tab.ts'
import { useLeftPlace } from './left-place.ts'

type Shown = { tab: string; thing: string; hasNews?: boolean; isLate?: boolean; width?: number }
const shownAtom = atom<Shown>()
const loadedAtom = atom(false)
const store = getDefaultStore()
Object.assign(window, {
  show(shown: Shown) {
    store.set(loadedAtom, !shown.isLate)
    store.set(shownAtom, shown)
  },
  load: () => store.set(loadedAtom, true),
})

/** One text of a tab at a time, each as long as the others. */
export function Places() {
  const shown = useAtomValue(shownAtom)
  if (!shown) return <div />
  return (
    <ActiveTabProvider value={{ id: shown.tab, isActive: true }}>
      <Text {...shown} key={`${shown.tab} ${shown.thing}`} />
    </ActiveTabProvider>
  )
}

function Text({ hasNews = false, thing, width = 600 }: Shown) {
  const root = useRef<HTMLDivElement>(null)
  useLeftPlace({ hasNews, root, thing })
  return (
    <div className="h-100 overflow-auto" data-text="" ref={root} style={{ width }}>
      <div data-prose="">
        {useAtomValue(loadedAtom) && Array.from({ length: 60 }, (_, index) => <p key={index}>{`${thing} ${index} `.repeat(30)}</p>)}
      </div>
    </div>
  )
}
