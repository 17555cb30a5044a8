/*
 * Offers the same two closing entries in different kinds of menu, as the caller passes in the Item
 * to draw them with.
 */
import { Puzzle, Store } from 'lucide-react'
import type { MenuComponents } from '../../../ui/menu-components.ts'
import { useExtensionActions } from './use-extension-actions.ts'

/**
 * With absoluteStrokeWidth the lines stay 1.5 pixels wide instead of shrinking with the icon.
 */
const MARK = { absoluteStrokeWidth: true, size: 16, strokeWidth: 1.5 } as const

/** Ends every menu of extensions. */
export function ManageItems({ components: { Item } }: { components: MenuComponents }) {
  const { manage, openStore } = useExtensionActions()
  return (
    <>
      <Item onSelect={manage}>
        <Puzzle {...MARK} />
        Manage extensions
      </Item>
      <Item onSelect={openStore}>
        <Store {...MARK} />
        Chrome Web Store
      </Item>
    </>
  )
}
