export type ParseCommand = (typeof import('just-bash'))['parse']

/** The interpreter refuses longer scripts, though only once they have gone all the way to it. */
export const MAX_COMMAND_LENGTH = 1_000_000

/** Reads commands as the shell does. It comes with the whole interpreter, which this thread loads with the first command and not as the app starts. */
export const shellParser = async (): Promise<ParseCommand> => (await import('just-bash')).parse
