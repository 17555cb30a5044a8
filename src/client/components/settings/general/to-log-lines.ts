export type LogLine = { level: 'error' | 'warn' | 'plain'; text: string }

const MAX_LINES = 4000
/** As text logs hold a line's level, and as JSON does. */
const markOf = (level: string) => new RegExp(String.raw`\[${level}\]|"level"\s*:\s*"${level}"`, 'i')
const [ERROR, WARN] = [markOf('error'), markOf('warn')]

/** The last lines of a log, each with how bad it is. */
export const toLogLines = (text: string): LogLine[] =>
  text
    .split('\n')
    .slice(-MAX_LINES)
    .map((line) => ({ level: ERROR.test(line) ? 'error' : WARN.test(line) ? 'warn' : 'plain', text: line }))
