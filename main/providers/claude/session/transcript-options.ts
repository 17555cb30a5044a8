/*
 * Decides whether a Claude Code run starts a session, continues a copy of an earlier one or leaves
 * no transcript.
 */
import type { TranscriptOptions } from '../driver/conversation.ts'
import type { ClaudeCodeTranscript } from './shape.ts'

/** Converts the transcript settings to the driver's options. */
export function transcriptOptions(transcript: ClaudeCodeTranscript | undefined): TranscriptOptions {
  if (!transcript) return { persistSession: false }
  const { claudeSessionId, start } = transcript
  if (start.type === 'new') return { sessionId: claudeSessionId }
  const cut = { resume: start.from, resumeSessionAt: start.at, forkSession: true }
  // Both resume a copy cut at `start.at`, but only a fork is kept, under its own id.
  return start.type === 'fork' ? { ...cut, sessionId: claudeSessionId } : { ...cut, persistSession: false }
}
