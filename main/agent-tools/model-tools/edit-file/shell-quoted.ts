/** A path as one word of a command that the agent is told to run. */
export const shellQuoted = (path: string): string => `'${path.replaceAll("'", String.raw`'\''`)}'`
