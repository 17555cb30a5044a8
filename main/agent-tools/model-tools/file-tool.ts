import { fail, type Result } from '@tesselwick/shared/result.ts'
import type { ToolCall, ToolResult } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { protectionNote } from '../asks/protection-note.ts'
import { bashServices } from '../bash-call/bash-services.ts'
import { toolFs, type ToolFs } from '../../shell/file-system/tool-fs.ts'
import { sessionLayout } from '../../shell/paths/session-layout.ts'

/**
 * Runs a file tool on the disk as the session's shell sees it, with the rules as they are now. What the
 * disk or the rules refuse ends the call with their sentence; `writes` has it say also what Windows itself kept from being written.
 */
export async function onFile<Output>(
  call: Pick<ToolCall<{ filePath: string }>, 'chatId' | 'input' | 'messageId' | 'partId' | 'sessionId'>,
  work: (disk: ToolFs, resolved: string) => Promise<Result<Output>>,
  { writes = false }: { writes?: boolean } = {},
): Promise<ToolResult<Output>> {
  const { chatId, input, partId, sessionId } = call
  const keep = bashServices().keepOriginal?.(call)
  const since = Date.now()
  const disk = await toolFs(await sessionLayout({ chatId, partId, sessionId }), {
    ...(keep && { keep }),
    ...(writes && { protectionNote: (hostPath) => protectionNote({ chatId, partId, sessionId }, { path: hostPath, since }) }),
  })
  const resolved = disk.resolve(input.filePath)
  if (!resolved.ok) return fail(resolved.error)
  try {
    return await work(disk, resolved.value)
  } catch (error) {
    return disk.failure(error, resolved.value)
  }
}

/**
 * Changes one file after whatever else the tools are doing to it: a chat and its tasks work in the same folders,
 * and an edit writes back the whole text that it has read.
 */
export async function inFileTurn<Answer>({ hostPath }: ToolFs, resolved: string, change: () => Promise<Answer>): Promise<Answer> {
  // What is not there yet has no other name.
  const place = await hostPath(resolved).catch(() => resolved)
  return inTurn(`file of the agent's ${place}`, change)
}

/** When the file last changed, in milliseconds. */
export const modifiedAt = async ({ fs }: ToolFs, resolved: string): Promise<number> => (await fs.stat(resolved)).mtime.getTime()
