import type { OutputRoute } from '../../launch/program-route.ts'

// How the rewritten script passes a pipeline to the command that runs programs: as one list of words, in which each stage starts with a
// mark that no script contains.

/** Runs neighboring stages that are programs, connected by pipes of the system. */
export const RUN_COMMAND = 'tesselwick:run'
/** A shell function that runs a command whose name is only known at that moment. */
export const CALL_FUNCTION = 'tesselwick:call'
/** Checks whether a name stands for a program and not for one of the shell's own commands. */
export const IS_PROGRAM_COMMAND = 'tesselwick:is-program'
/** Prints a text of commands in rewritten form, and exits with the given status. */
export const REWRITE_COMMAND = 'tesselwick:rewrite'
/** Makes the next read of a file return its commands in rewritten form. */
export const PREPARE_COMMAND = 'tesselwick:prepare'

/** Tells the interpreter's own lookups about programs that haven't been called yet. */
export const LOOK_UP_COMMAND = 'tesselwick:look-up'
/** Checks whether the files for a command's output can be written. If one can't, the interpreter would end the whole script. */
export const MAY_WRITE_COMMAND = 'tesselwick:may-write'
/** Lets everything else that waits for the thread run, and exits with the given status. */
export const BREATHE_COMMAND = 'tesselwick:breathe'

/**
 * Saves the given statuses, or exits with the saved ones. Otherwise `$?` and `PIPESTATUS` in the script would refer to the commands that
 * were added before them.
 */
export const STATUS_COMMAND = 'tesselwick:status'

/** Lists the variables that a script set only for one command, which ran others. */
export const EXPORTED_VARIABLE = 'tesselwick_exported'

const MARK = '\u0001'

/**
 * `variables` also contains the files that the stage reads and writes. Their keys are redirection signs, which can't be names of variables.
 */
export type Stage = { route: OutputRoute; variables: Record<string, string>; words: string[] }

export const stageMark = ({ stderr, stdin = 'none', stdout }: OutputRoute, variableCount = 0) =>
  `${MARK}${stdout},${stderr},${stdin},${variableCount}`

export function pipelineStagesOf(args: readonly string[]): Stage[] {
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

/** Traces of the commands that were added around those of the script. */
const TRACED_AROUND = /^\++ tesselwick:(?!run |call ).*\n/gm

/** Cleans up a trace of the shell's steps so that it matches the script. */
export const withoutMarks = (text: string) =>
  text.includes('tesselwick:')
    ? text
        .replace(TRACED_BREATH, '')
        .replace(TRACED_AROUND, '')
        .replace(/tesselwick:(?:run|call) /g, '')
        .replace(TRACED_MARK, (_mark, isLater: string) => (isLater ? ' | ' : ''))
    : text
