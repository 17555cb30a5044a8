import type { OutputRoute } from '../../launch/program-route.ts'

// How the rewritten script tells the command that runs programs what stands in a pipeline: one list of words, in
// which each stage begins with a mark that no script writes.

/** Runs neighbouring stages that are programs, joined by pipes of the system. */
export const RUN_COMMAND = 'tesselwick:run'
/** A function of the shell that runs what only turns out when the command is reached. */
export const CALL_FUNCTION = 'tesselwick:call'
/** Whether a name is a program's rather than the shell's own. */
export const IS_PROGRAM_COMMAND = 'tesselwick:is-program'
/** Answers a text of commands as this shell has to read it, and ends with the status it is given. */
export const REWRITE_COMMAND = 'tesselwick:rewrite'
/** Has the next reading of a file answer its commands so. */
export const PREPARE_COMMAND = 'tesselwick:prepare'

/** Has the interpreter's own lookups know programs that no command has reached yet. */
export const LOOK_UP_COMMAND = 'tesselwick:look-up'
/** Whether the files that a command's output goes to can be written. The interpreter ends the whole script where one can't. */
export const MAY_WRITE_COMMAND = 'tesselwick:may-write'
/** Ends with the status it is given, after the thread had its turn at whatever else waits for it. */
export const BREATHE_COMMAND = 'tesselwick:breathe'

/**
 * Keeps the statuses it is given, and ends with those it kept. What we put before a command of the script would otherwise be what `$?`
 * and `PIPESTATUS` speak of there.
 */
export const STATUS_COMMAND = 'tesselwick:status'

/** Names of variables that a script set for one command alone, which ran others. */
export const EXPORTED_VARIABLE = 'tesselwick_exported'

const MARK = '\u0001'

/** `variables` also names the files that the stage reads and writes, by the signs of a script, which no variable has. */
export type Stage = { route: OutputRoute; variables: Record<string, string>; words: string[] }

export const stageMark = ({ stderr, stdin = 'none', stdout }: OutputRoute, variableCount = 0) =>
  `${MARK}${stdout},${stderr},${stdin},${variableCount}`

export function stagesOf(args: readonly string[]): Stage[] {
  const stages: (Stage & { variableCount: number })[] = []
  for (const word of args) {
    const stage = stages.at(-1)
    if (word.startsWith(MARK)) {
      const [stdout, stderr, stdin, count] = word.slice(MARK.length).split(',')
      stages.push({ route: { stdout, stderr, stdin } as OutputRoute, variables: {}, words: [], variableCount: Number(count) })
    } else if (stage && stage.variableCount > 0) {
      stage.variableCount--
      const equals = word.indexOf('=')
      stage.variables[word.slice(0, equals)] = word.slice(equals + 1)
    } else stage?.words.push(word)
  }
  return stages
}

const TRACED_MARK = new RegExp(`( ?)(?:\\$?')?${MARK}[a-z,-]*\\d+'? `, 'g')

const TRACED_BREATH = new RegExp(`^\\++ ${BREATHE_COMMAND} (?:0\\n\\++ :|\\d+)\\n`, 'gm')

/** What we run around a command: all but the commands themselves. */
const TRACED_AROUND = /^\++ tesselwick:(?!run |call ).*\n/gm

/** A trace of the shell's steps as the script has them. */
export const withoutMarks = (text: string) =>
  text.includes('tesselwick:')
    ? text
        .replace(TRACED_BREATH, '')
        .replace(TRACED_AROUND, '')
        .replace(/tesselwick:(?:run|call) /g, '')
        .replace(TRACED_MARK, (_mark, isLater: string) => (isLater ? ' | ' : ''))
    : text
