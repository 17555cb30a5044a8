import type { Turn } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'

/** How the newest turn came to rest without an end: nobody began to answer, or the work broke off. */
export type LeftOpen = 'unanswered' | 'broken-off'

/** Who stopped a reply knows of it, and goes on by writing. */
const BROKE_OFF: ReadonlySet<string | undefined> = new Set(['app', 'unknown', undefined])

/**
 * Whether the newest turn of a resting session stands there unfinished: the app was closed or ended under it, or it reached one of
 * its limits. Nothing where it waits for the person, failed with a card of its own, or is another computer's to go on with.
 */
export function leftOpen({ opener, phase, replies, rows }: Turn): LeftOpen | undefined {
  if (phase === 'working' || opener?.message.writtenOn?.here === false) return undefined
  const last = replies.at(-1)
  if (!last) return opener && 'unanswered'
  const { error, finishedAt, finishReason } = last.metadata
  if (error) return error.kind === 'aborted' && BROKE_OFF.has(error.reason) ? 'broken-off' : undefined
  if (!finishedAt) return 'broken-off'
  // Models now and then end a reply before its first word.
  if (!rows.length) return opener && 'unanswered'
  // The tasks go on with the work, and wake the chat when they are done.
  if (last.parts.some((part) => part.type === 'step' && (part.startedTasks ?? part.sentTasks))) return undefined
  const waits = rows.some((row) => row.kind === 'ask' && row.isOpen)
  // A reply that ends in calls is followed by another one, which tells what came of them. Models now and then end that one before
  // its first word, too.
  const isUntold = finishReason === 'tool-calls' || finishReason === 'length' || (opener && rows.every(({ kind }) => kind === 'activity'))
  return !waits && isUntold ? 'broken-off' : undefined
}
