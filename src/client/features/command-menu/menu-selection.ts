import { useLayoutEffect, useState, type KeyboardEvent } from 'react'
import { isItem, type CommandMenuItem, type CommandMenuRow } from './menu-row.ts'

export type CommandMenuSelection = {
  /** The id of the selected item. */
  id: string | undefined
  select: (id: string) => void
  choose: (item: CommandMenuItem) => void
  onKeyDown: (event: KeyboardEvent) => void
}

/** Selects the first item that matches all the words, and then the one that the keys or the pointer moved to. */
export function useMenuSelection(
  rows: readonly CommandMenuRow[],
  words: string,
  choose: (item: CommandMenuItem) => void,
): CommandMenuSelection {
  const [picked, setPicked] = useState<{ id: string; words: string }>()
  const items = rows.filter(isItem)
  const moved = items.findIndex(({ id }) => picked?.words === words && picked.id === id)
  const at = moved < 0 ? items.findIndex(({ isPartial }) => !isPartial) : moved
  useLayoutEffect(() => items[at]?.onSelected?.())
  const select = (id: string) => setPicked({ id, words })
  const go = (place: number) => {
    const item = items.at(place % items.length)
    if (item) select(item.id)
  }
  return {
    id: items[at]?.id,
    select,
    choose,
    onKeyDown(event) {
      // While an input method is composing, the keys belong to it.
      if (event.nativeEvent.isComposing || event.altKey || event.ctrlKey || event.metaKey) return
      if (event.key === 'ArrowDown') go(at + 1)
      else if (event.key === 'ArrowUp') go(Math.max(0, at) - 1)
      else if (event.key === 'Enter') {
        if (items[at]) choose(items[at])
      } else return
      event.preventDefault()
    },
  }
}
