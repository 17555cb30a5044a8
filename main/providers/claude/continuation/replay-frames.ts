import type { HistoryFrame } from '../driver/frames.ts'
import type { PromptMessage } from '../session/prompt.ts'

export type ReplayOptions = {
  /** Under which Claude Code names the app's tools. */
  toolPrefix: string
  /** The calls that the conversation so far ends on, whose results may come first. */
  awaited?: readonly string[]
  /** The messages go on from the middle of a conversation: a reply may come first. */
  isFork?: boolean
}

export function replayFrames(_messages: readonly PromptMessage[], _options: ReplayOptions): HistoryFrame[] {
  throw new Error('Not here yet')
}
