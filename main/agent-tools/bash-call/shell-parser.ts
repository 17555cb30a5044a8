import type { ScriptNode } from 'just-bash'

/** The interpreter's own limit, checked here so that longer scripts are refused early. */
export const MAX_COMMAND_LENGTH = 1_000_000

/** A command as it was written and as the shell reads it. With a syntax error, which the shell reports, it has no script. */
export type ParsedCommand = { text: string; script: ScriptNode | undefined }

/**
 * Parses a command as the shell does. The parser comes with the whole interpreter, so this thread loads it with the first command, not at
 * launch.
 */
export async function parseCommand(text: string): Promise<ParsedCommand> {
  const { parse } = await import('just-bash')
  try {
    return { text, script: parse(text) }
  } catch {
    return { text, script: undefined }
  }
}
