export const BROWSER_COMMAND = 'agent-browser'

/** An error message of the command itself, for standard error. */
export const refusal = (text: string): string => `${BROWSER_COMMAND}: ${text}\n`
