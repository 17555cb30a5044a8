import { useEffect, type RefObject } from 'react'
import { useIsActiveTab } from '../hooks/active-tab.ts'

export type Closing = { close: () => void; unmount: () => void }

/** Whoever goes to another tab by a key leaves the menu or list in which this is drawn. What they type next is for that tab. */
export function ClosedWithTab({ actions }: { actions: RefObject<Closing | null> | undefined }): null {
  const isActive = useIsActiveTab()
  useEffect(() => {
    if (!isActive) actions?.current?.close()
  }, [actions, isActive])
  return null
}
