/** Commands that answer "no" with exit code 1. */
const ANSWERS_NO: ReadonlySet<string> = new Set('[ [[ cmp diff egrep false fgrep grep pgrep rg test type which'.split(' '))

type Ended = { commands?: readonly string[] | undefined; exitCode?: number | undefined }

/**
 * Whether a call's commands ended with an error. Nobody knows which of several commands the exit code is from, so the call may have got an
 * answer.
 */
export const exitedBadly = ({ commands = [], exitCode = 0 }: Ended): boolean =>
  exitCode !== 0 && !(exitCode === 1 && commands.some((command) => ANSWERS_NO.has(command)))
