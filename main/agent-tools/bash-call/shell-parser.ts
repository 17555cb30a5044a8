export type ParseCommand = (typeof import('just-bash'))['parse']

/** Reads commands as the shell does. It comes with the whole interpreter, which this thread loads with the first command and not as the app starts. */
export const shellParser = async (): Promise<ParseCommand> => (await import('just-bash')).parse
