import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { toast } from '../../../../kit/ui/toast/index.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../../common/base/rpc/reason-of.ts'
import { showInFileManager } from '../../../../common/files/trail/show-in-folder.ts'

/** Saves a chat as a Markdown file in a place that the person chooses. */
export const exportChat = (id: ChatId): Promise<void> => save('chat', () => rpcClient.workspace.chats.markdown.call({ id }))

/** For developers: saves everything that the log of a chat says in the same way, or with `sessionId` that of one of its tasks. */
export const exportFullRecord = (of: { id: ChatId; sessionId?: SessionId }): Promise<void> =>
  save('record', () => rpcClient.workspace.chats.fullRecord.call(of))

async function save(what: 'chat' | 'record', read: () => Promise<{ fileName: string; markdown: string }>) {
  try {
    const { fileName, markdown } = await read()
    const saved = await rpcClient.utils.saveTextFile.call({ fileName, text: markdown })
    if (saved.status !== 'saved') return
    toast.success(`Exported the ${what}`, { action: { label: 'Show', onClick: () => showInFileManager(saved.path) } })
  } catch (cause) {
    toast.error(`Couldn’t export the ${what}`, { cause, description: reasonOf(cause) || undefined })
  }
}
