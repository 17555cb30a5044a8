import type { EditAction } from '../../../../shared/menus.ts'
import { selectSurface } from '../../../lib/select-surface.ts'
import { rpcClient } from '../../../rpc/client.ts'

/** Does what an editing row says to whatever has the keyboard, as the system's own menu would. */
export async function performEdit(action: EditAction): Promise<void> {
  if (action !== 'selectAll' || !selectSurface()) await rpcClient.window.edit.call({ action })
}
