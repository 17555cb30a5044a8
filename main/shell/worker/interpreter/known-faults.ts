import { defineCommand, type ShellCommand } from '../../contracts.ts'

/** What the interpreter's own commands answer wrongly without a word, for computers that have no such program. */
const FAULTS: Readonly<Record<string, RegExp>> = {
  cut: /^(?:-f)?\d+(?:,\d+)+$/,
  jq: /@(?:csv|uri)|\b(?:group_by|min_by|max_by|unique|unique_by)\b/,
  od: /^-(?!c$)/,
  sed: /^-\w*i.|\\[ULE]/,
  stat: /%[^AFns%\s]/,
}

/** They refuse what would look right and be wrong. */
export const commandsWithFaults: readonly ShellCommand[] = Object.entries(FAULTS).map(([name, fault]) =>
  defineCommand(name, async (args, { origCommand }) => {
    const wrong = args.find((arg) => fault.test(arg))
    if (wrong === undefined && origCommand) return origCommand(args)
    const stderr = `${name}: this computer has no ${name}, and the shell's own can't do ${JSON.stringify(wrong)}. Use a script instead.\n`
    return { exitCode: 2, stdout: '', stderr }
  }),
)
