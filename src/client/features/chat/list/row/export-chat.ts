import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { toast } from '../../../../kit/ui/toast/index.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../../common/base/rpc/reason-of.ts'
import { showInFileManager } from '../../../../common/files/trail/show-in-folder.ts'

/** Saves a chat as a Markdown file in a place that the person chooses. */
export async function exportChat(id: ChatId): Promise<void> {
  try {
    const { fileName, markdown } = await rpcClient.workspace.chats.markdown.call({ id })
    const saved = await rpcClient.utils.saveTextFile.call({ fileName, text: markdown })
    if (saved.status !== 'saved') return
    toast.success('Exported the chat', { action: { label: 'Show', onClick: () => showInFileManager(saved.path) } })
  } catch (cause) {
    toast.error('Couldn’t export the chat', { cause, description: reasonOf(cause) || undefined })
  }
}
