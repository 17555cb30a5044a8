export type ParseCommand = (typeof import('just-bash'))['parse']

/** The interpreter's own limit, checked here so that longer scripts are refused early. */
export const MAX_COMMAND_LENGTH = 1_000_000

/**
 * Parses commands as the shell does. The parser comes with the whole interpreter, so this thread loads it with the first command, not at
 * launch.
 */
export const shellParser = async (): Promise<ParseCommand> => (await import('just-bash')).parse
