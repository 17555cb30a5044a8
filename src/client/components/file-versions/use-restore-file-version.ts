/*
 * Puts a kept copy over its file by a remote call, waits for the views to take in the write, and
 * then tells of it in a toast. Where the answer names a copy of what was replaced, the toast
 * offers an undo, which is the same restore run with that copy.
 */
import { useQueryClient, type QueryClient } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { rpcClient } from '../../rpc/client.ts'
import { reasonOf } from '../../rpc/reason-of.ts'
import { toast } from '../ui/toast/index.ts'
import { showWrite } from './show-write.ts'

const { fileVersions, restoreFileVersion } = rpcClient.workspace.chats
const UNDONE = 'Undone'

type Restore = { copy: string; file: string; said: string }

/** Puts a kept copy back over its file. Answers whether it did, once everything shows it. */
export function useRestoreFileVersion(chatId: ChatId | undefined): (restore: Restore) => Promise<boolean> {
  const client = useQueryClient()
  // Without a chat the answer is false, with no call and no toast.
  return async (asked) => chatId !== undefined && restore(client, chatId, asked)
}

async function restore(client: QueryClient, chatId: ChatId, { copy, file, said }: Restore): Promise<boolean> {
  let restored
  try {
    restored = await restoreFileVersion.call({ copy, file, id: chatId })
  } catch (cause) {
    toast.error('Couldn’t restore that version', { cause, description: reasonOf(cause) || undefined })
    return false
  }
  await showWrite(client, file, restored.modifiedAt)
  // The key has no input, so the cached histories of other paths and chats go stale too. Nobody
  // waits for the refetch.
  void client.invalidateQueries({ queryKey: fileVersions.key() })
  const { replaced } = restored
  // An undo arrives here with `UNDONE` as its text and so offers no further undo.
  if (replaced === undefined || said === UNDONE) toast.success(said)
  else {
    // The toast outlives the row that offered it.
    const undo = () => void restore(client, chatId, { copy: replaced, file, said: UNDONE })
    toast.success(said, { action: { label: 'Undo', onClick: undo } })
  }
  return true
}
