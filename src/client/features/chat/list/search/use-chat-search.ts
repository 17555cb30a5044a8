import { atom, useAtomValue, useStore } from 'jotai'
import { useCallback, useEffect, useState, type KeyboardEvent } from 'react'
import { INBOX_HREF } from '../../../../../shared/screen-routes.ts'
import { windowScreenAt } from '../../../../common/screen-names/window-screens.tsx'
import { anotherNewChatAtom } from '../../../../common/tabs/another-new-chat.ts'
import { appTabsAtom } from '../../../../common/tabs/app-tabs/app-tabs-atom.ts'
import { chatFiltersAtom } from '../filters.ts'
import { chatSearchAskedAtom } from './search-asked.ts'

/** What the person begins besides the chats that they search: a new chat or tab, or another place. Undefined while they are at a chat. */
const begunAtom = atom((get) => {
  const { selectedId, tabs } = get(appTabsAtom)
  const pathname = tabs.find(({ id }) => id === selectedId)?.pathname ?? ''
  const { of, screen } = windowScreenAt(pathname)
  const isBegun = of.place !== 'chat' || screen.kind === 'newTab' || pathname === INBOX_HREF
  return isBegun ? `${selectedId} ${pathname}` : undefined
})

export type ChatSearch = {
  /** Whether the search field is open. */
  isOpen: boolean
  end: () => void
}

/** Whether the person searches for chats. This ends with Escape, also in the results, and when they begin something else. */
export function useChatSearch(): ChatSearch & { onKeyDown: (event: KeyboardEvent) => void } {
  const store = useStore()
  const [isOpen, setOpen] = useState(() => store.get(chatFiltersAtom).search !== '')
  const isAsked = useAtomValue(chatSearchAskedAtom)
  if (isAsked && !isOpen) setOpen(true)
  const end = useCallback(() => {
    setOpen(false)
    if (store.get(chatFiltersAtom).search) store.set(chatFiltersAtom, (filters) => ({ ...filters, search: '' }))
  }, [store])
  useEffect(() => {
    const endIfBegun = () => store.get(begunAtom) !== undefined && end()
    const stops = [begunAtom, anotherNewChatAtom].map((each) => store.sub(each, endIfBegun))
    return () => stops.forEach((stop) => stop())
  }, [end, store])
  return {
    isOpen,
    end,
    onKeyDown({ defaultPrevented, key, target }) {
      if (key !== 'Escape' || defaultPrevented || !isOpen || !(target instanceof HTMLElement) || !target.dataset.entry) return
      target.blur()
      end()
    },
  }
}
