export const BROWSER_COMMAND = 'agent-browser'

/** A text of the command itself, as it goes to standard error. */
export const refusal = (text: string): string => `${BROWSER_COMMAND}: ${text}\n`
