import { atom, useAtomValue, useStore } from 'jotai'
import { useCallback, useEffect, useState, type KeyboardEvent } from 'react'
import { INBOX_HREF } from '../../../../../shared/screen-routes.ts'
import { anotherNewChatAtom } from '../../../../common/tabs/another-new-chat.ts'
import { appTabsAtom } from '../../../../common/tabs/app-tabs/app-tabs-atom.ts'
import { chatFiltersAtom } from '../filters.ts'
import { chatSearchAskedAtom } from './search-asked.ts'

/** The selected tab, and its address if it is that of a new chat. */
const newChatAtom = atom((get) => {
  const { selectedId, tabs } = get(appTabsAtom)
  const isNewChat = tabs.find(({ id }) => id === selectedId)?.pathname === INBOX_HREF
  return `${selectedId} ${isNewChat}`
})

export type ChatSearch = {
  /** Whether the search field is open. */
  isOpen: boolean
  end: () => void
}

/**
 * Whether the person searches for chats. This ends with Escape, also in the results, and when they begin a new chat in the same tab. A look at
 * another tab or place leaves the results.
 */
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
    let tabBefore = store.get(appTabsAtom).selectedId
    const endIfBegun = () => {
      const { selectedId } = store.get(appTabsAtom)
      const isBegun = store.get(newChatAtom) === `${selectedId} true` && selectedId === tabBefore
      tabBefore = selectedId
      if (isBegun) end()
    }
    const stops = [store.sub(newChatAtom, endIfBegun), store.sub(anotherNewChatAtom, end)]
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
