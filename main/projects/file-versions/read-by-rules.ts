import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { toolFs } from '../../shell/file-system/tool-fs.ts'
import { sessionLayout } from '../../shell/paths/session-layout.ts'
import { shellPath } from '../../shell/paths/spelling.ts'

/** Reads files as the chat's own tools may: a copy never holds what its folder rules close. */
export async function readerOfChat(of: { chatId: ChatId; sessionId?: SessionId }): Promise<(hostPath: string) => Promise<Uint8Array>> {
  const { fs } = await toolFs(await sessionLayout(of))
  return (hostPath) => fs.readFileBuffer(shellPath(hostPath))
}
