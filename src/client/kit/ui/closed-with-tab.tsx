import { useEffect, type RefObject } from 'react'
import { useIsActiveTab } from '../hooks/active-tab.ts'

export type Closing = { close: () => void; unmount: () => void }
type Actions = RefObject<Closing | null>

const open = new Set<Actions>()

/** Closes all open menus and lists. Call it for a press inside a web page, which gives the window no event. */
export const closeWhatIsOpen = (): void => open.forEach(({ current }) => current?.close())

/** Whoever goes to another tab by a key leaves the menu or list in which this is drawn. What they type next is for that tab. */
export function ClosedWithTab({ actions }: { actions: Actions | undefined }): null {
  const isActive = useIsActiveTab()
  useEffect(() => {
    if (!actions) return undefined
    open.add(actions)
    return () => void open.delete(actions)
  }, [actions])
  useEffect(() => {
    if (!isActive) actions?.current?.close()
  }, [actions, isActive])
  return null
}
