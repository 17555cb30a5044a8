import { atom, useAtom, useAtomValue } from 'jotai'
import { useRouter } from '@tanstack/react-router'
import { useEffect, useMemo } from 'react'
import { putAwaySitesAtom } from '../app-tabs/sites.ts'
import { selectedTabIn } from '../tab-model/group-model.ts'
import { useWindowTabActions } from '../use-window-tabs/use-window-tabs.ts'
import { windowTabsAtom } from '../use-window-tabs/window-tabs-atom.ts'
import { GroupItem } from './group-item.tsx'

/** A page that stands in the strip by itself. One whose tab was closed and came back has its pages again. */
export function SiteView({ group }: { group: string }) {
  const { history } = useRouter()
  // Every site of the window is there at once, and news of one is nothing to the others.
  const up = useAtomValue(useMemo(() => atom((get) => selectedTabIn(get(windowTabsAtom), group)), [group]))
  const { restoreGroup } = useWindowTabActions()
  const [putAway, setPutAway] = useAtom(putAwaySitesAtom)
  const waiting = up ? undefined : putAway[group]
  useEffect(() => {
    if (!waiting) return
    restoreGroup(group, waiting)
    setPutAway(({ [group]: _restored, ...others }) => others)
  }, [group, restoreGroup, setPutAway, waiting])
  if (up) {
    return (
      <div className="flex h-full flex-col">
        <GroupItem before={{ canGoBack: history.canGoBack(), back: () => history.back() }} up={up} />
      </div>
    )
  }
  if (waiting) return null
  return <p className="grid h-full place-items-center text-sm text-muted-foreground">This page is closed.</p>
}
