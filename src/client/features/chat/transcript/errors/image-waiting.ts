import { isTypedByUser } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'

/** Whether the chat's last image is waiting for a sign-in, and the person hasn't written since. */
export function isImageWaiting(messages: readonly Pick<TranscriptMessage, 'parts' | 'role'>[]): boolean {
  for (const { parts, role } of messages.toReversed()) {
    if (role === 'user' && isTypedByUser({ parts }) && parts.some(({ type }) => type === 'text')) return false
    const last = parts.findLast((part) => part.type === 'step' && part.tool === 'tool-generate_image')
    if (last?.type === 'step') return last.needsSignIn ?? false
  }
  return false
}
