export type LogLine = { level: 'error' | 'warn' | 'plain'; text: string }

const MAX_LINES = 4000
/** Matches a line's level in plain-text logs and in JSON. */
const markOf = (level: string) => new RegExp(String.raw`\[${level}\]|"level"\s*:\s*"${level}"`, 'i')
const [ERROR, WARN] = [markOf('error'), markOf('warn')]

/** The last lines of a log, each with its severity. */
export const toLogLines = (text: string): LogLine[] =>
  text
    .split('\n')
    .slice(-MAX_LINES)
    .map((line) => ({ level: ERROR.test(line) ? 'error' : WARN.test(line) ? 'warn' : 'plain', text: line }))
