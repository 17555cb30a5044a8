import { rpcClient } from '../../rpc/client.ts'
import type { Destination } from './destinations.ts'

type MenuItem = { id: string; label: string } | { separator: true }

/** The rows of the menu: copying stands apart from opening. */
const menuItemsOf = (destinations: readonly Destination[]): MenuItem[] =>
  destinations.flatMap(({ id, label }, index) => [...(id === 'copy' && index ? [{ separator: true as const }] : []), { id, label }])

/** Raises the ways to open something as a menu, and takes the one that is picked. */
export async function showOpenMenu(destinations: readonly Destination[]): Promise<void> {
  const { id } = await rpcClient.utils.showContextMenu.call({ items: menuItemsOf(destinations) })
  destinations.find((destination) => destination.id === id)?.run()
}
