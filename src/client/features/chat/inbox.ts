import { atom, useAtom, useAtomValue } from 'jotai'
import { useMemo, useSyncExternalStore } from 'react'
import { isNarrowWindow } from '../../../shared/inbox-column.ts'
import { inboxOpenAtom, zoomAtom } from '../../common/base/window-layout.ts'
import { subscribeToResize } from '../../kit/hooks/browser-frame.ts'

/** Whether the window is narrow, because of its size or its zoom. */
function useIsNarrowWindow(): boolean {
  const zoom = useAtomValue(zoomAtom)
  return useSyncExternalStore(subscribeToResize, () => isNarrowWindow(innerWidth, zoom))
}

/** Whether the inbox is open in a narrow window. There it only covers the chat for a moment, so this isn't saved. */
export const peekingAtom = atom(false)

type Inbox = { isNarrow: boolean; isOpen: boolean; setOpen: (isOpen: boolean) => void }

/** Whether the inbox is open, and a function to change that. */
export function useInbox(): Inbox {
  const isNarrow = useIsNarrowWindow()
  const [isOpen, setOpen] = useAtom(inboxOpenAtom)
  const [isPeeking, setPeeking] = useAtom(peekingAtom)
  return useMemo(
    () => (isNarrow ? { isNarrow, isOpen: isPeeking, setOpen: setPeeking } : { isNarrow, isOpen, setOpen }),
    [isNarrow, isOpen, isPeeking, setOpen, setPeeking],
  )
}
