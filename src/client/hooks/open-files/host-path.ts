import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { rpcClient } from '../../rpc/client.ts'

/** Where a path lies on this computer that a chat named, or the window itself; null for one that cannot be reached. */
export async function hostPathOf(path: string, chat?: string): Promise<string | null> {
  const places = await rpcClient.workspace.chats.files.hostPaths.call({
    chatId: ChatIdSchema.safeParse(chat).data ?? WINDOW_ID,
    filePaths: [path],
  })
  return places[path] ?? null
}
