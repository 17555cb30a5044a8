import { setTimeout as wait } from 'node:timers/promises'
import type { HandOff } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import type { ToolCall } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'

const POLL_MS = 100
const ANSWERED_WITHIN_MS = 10_000

/**
 * Adds the tasks that a command started after its call was answered to that call, so that every task has its card. The call's answer may
 * still be on its way into the chat.
 */
export async function writeLateHandOffs(
  { chatId, messageId, partId, sessionId }: Pick<ToolCall, 'chatId' | 'messageId' | 'partId' | 'sessionId'>,
  handOffs: readonly HandOff[],
): Promise<void> {
  for (let waited = 0; waited < ANSWERED_WITHIN_MS; waited += POLL_MS) {
    let isAnswered = false
    const written = await ChatWrites.updatePart({ chatId, messageId, partId, sessionId }, (part) => {
      if (!isToolPart(part) || part.state !== 'output-available' || part.preliminary) return part
      isAnswered = true
      return { ...part, output: { ...(part.output as object), handOffs: [...handOffs] } }
    })
    if (!written.ok) throw written.error
    if (isAnswered) return
    await wait(POLL_MS, undefined, { ref: false })
  }
}
