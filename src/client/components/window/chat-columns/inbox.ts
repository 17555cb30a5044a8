import { atom, useAtom, useAtomValue } from 'jotai'
import { useMemo, useSyncExternalStore } from 'react'
import { isNarrowWindow } from '../../../../shared/inbox-column.ts'
import { inboxOpenAtom, zoomAtom } from '../../../atoms/window-layout.ts'

function subscribe(onChange: () => void) {
  addEventListener('resize', onChange)
  return () => removeEventListener('resize', onChange)
}

/** Whether the window is narrow, be it by its size or by its zoom. */
function useIsNarrowWindow(): boolean {
  const zoom = useAtomValue(zoomAtom)
  return useSyncExternalStore(subscribe, () => isNarrowWindow(innerWidth, zoom))
}

/** In a narrow window the inbox comes for a moment, over the chat. It is no habit to be kept. */
export const peekingAtom = atom(false)

type Inbox = { isNarrow: boolean; isOpen: boolean; setOpen: (isOpen: boolean) => void }

/** Whether the inbox is out, and the way to change that. */
export function useInbox(): Inbox {
  const isNarrow = useIsNarrowWindow()
  const [isOpen, setOpen] = useAtom(inboxOpenAtom)
  const [isPeeking, setPeeking] = useAtom(peekingAtom)
  return useMemo(
    () => (isNarrow ? { isNarrow, isOpen: isPeeking, setOpen: setPeeking } : { isNarrow, isOpen, setOpen }),
    [isNarrow, isOpen, isPeeking, setOpen, setPeeking],
  )
}
