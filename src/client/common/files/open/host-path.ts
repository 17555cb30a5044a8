import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { rpcClient } from '../../base/rpc/client.ts'

/** Returns the path on this computer for one that a chat, or the window itself, names. Null if it can't be reached. */
export async function hostPathOf(path: string, chat?: string): Promise<string | null> {
  const places = await rpcClient.workspace.chats.files.hostPaths.call({
    chatId: ChatIdSchema.safeParse(chat).data ?? WINDOW_ID,
    filePaths: [path],
  })
  return places[path] ?? null
}
