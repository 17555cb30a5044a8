import type { ClaudeCodeMessage, ClaudeCodeResult, RateLimitReport } from '../driver/messages.ts'
import { OLDEST_CLAUDE_CODE, runsClaudeCode } from './claude-code-versions.ts'
import { planError, resultFailureKind } from './failures.ts'

type MessageSource = {
  readonly messages: AsyncIterator<ClaudeCodeMessage, void>
  rateLimit: RateLimitReport | undefined
  readonly stderr: string
}

/** The next message that matters to a step. Throws at the end of the output, and if the turn failed. */
export async function nextMessage(source: MessageSource): Promise<Exclude<ClaudeCodeMessage, { type: 'rate_limit_event' }>> {
  for (;;) {
    const { done, value } = await source.messages.next()
    if (done || !value) throw planError('unknown', `Claude Code exited.\n${source.stderr}`, source.rateLimit)
    if (value.type === 'rate_limit_event') {
      source.rateLimit = value.rate_limit_info
      continue
    }
    if (value.type === 'result' && (value.subtype !== 'success' || value.is_error)) {
      throw planError(resultFailureKind(value), resultText(value), source.rateLimit)
    }
    return value
  }
}

function resultText({ errors, result, subtype }: ClaudeCodeResult): string {
  if (subtype === 'success') return result ?? ''
  return errors?.length ? errors.join('\n') : subtype
}

/** Waits until Claude Code has added a frame of history to its conversation. */
export async function historyFrameTaken(source: MessageSource): Promise<void> {
  for (;;) {
    const message = await nextMessage(source)
    if (message.type === 'system' && message.subtype === 'init' && message.claude_code_version) {
      const version = message.claude_code_version
      if (!runsClaudeCode(version)) {
        throw new Error(
          `Claude Code ${version} is older than ${OLDEST_CLAUDE_CODE}, the oldest that takes a replayed conversation in order.`,
        )
      }
    }
    if (message.type !== 'result') continue
    if (message.num_turns !== 0) throw new Error('Claude Code ran a turn on a frame of history.')
    return
  }
}

/** Waits until Claude Code has received its tools' results and ended the turn there. */
export async function endTurnOnResults(source: MessageSource): Promise<void> {
  for (;;) {
    const { type } = await nextMessage(source)
    if (type === 'result') return
    if (type === 'assistant' || type === 'stream_event') {
      throw new Error('Claude Code went on to the model with the tool results before the message that came after them.')
    }
  }
}
