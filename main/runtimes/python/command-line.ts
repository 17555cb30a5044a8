const VALUE_OPTIONS = new Set(['W', 'X'])
/** Options whose value is the program to run. */
const PROGRAM_OPTIONS = new Set(['c', 'm'])
const LONG_VALUE_OPTION = '--check-hash-based-pycs'

type CommandLine = { options: string[]; rest: string[]; ignoresEnvironment: boolean; hasProgram: boolean }

/** Reads the options before the script. Drops those that make Python ignore its environment. */
function readOptions(args: readonly string[]): CommandLine {
  const options: string[] = []
  let [at, ignoresEnvironment, hasProgram] = [0, false, false]
  const takeValue = () => at < args.length && options.push(args[at++])
  while (at < args.length && !hasProgram) {
    const arg = args[at]
    if (arg === '-' || arg === '--' || !arg.startsWith('-')) break
    at++
    if (arg.startsWith('--')) {
      options.push(arg)
      if (arg === LONG_VALUE_OPTION) takeValue()
      continue
    }
    let kept = ''
    let needsValue = false
    for (let index = 1; index < arg.length; index++) {
      const letter = arg[index]
      hasProgram = PROGRAM_OPTIONS.has(letter)
      if (hasProgram || VALUE_OPTIONS.has(letter)) {
        kept += arg.slice(index)
        needsValue = index === arg.length - 1
        break
      }
      if (letter === 'E' || letter === 'I') ignoresEnvironment = true
      // "-I" includes these options.
      if (letter === 'I') for (const implied of 'sP') kept += kept.includes(implied) ? '' : implied
      else if (letter !== 'E') kept += letter
    }
    if (kept) options.push(`-${kept}`)
    if (needsValue) takeValue()
  }
  return { options, rest: args.slice(at), ignoresEnvironment, hasProgram }
}

/**
 * Removes the options that make `python` ignore its environment, through which the app provides packages. Also returns whether there was
 * one.
 */
export function withoutEnvironmentFlags(args: readonly string[]): { args: string[]; ignoresEnvironment: boolean } {
  const { ignoresEnvironment, options, rest } = readOptions(args)
  return { args: [...options, ...rest], ignoresEnvironment }
}

/** The script that a `python` command line runs, as written there; undefined for code, a module or standard input. */
export function pythonScript(args: readonly string[]): string | undefined {
  const { hasProgram, rest } = readOptions(args)
  if (hasProgram || rest[0] === '-') return undefined
  return rest[0] === '--' ? rest[1] : rest[0]
}
