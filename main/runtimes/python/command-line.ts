const VALUE_OPTIONS = new Set(['W', 'X'])
/** Their value is the program. */
const PROGRAM_OPTIONS = new Set(['c', 'm'])
const LONG_VALUE_OPTION = '--check-hash-based-pycs'

type CommandLine = { options: string[]; rest: string[]; ignoresEnvironment: boolean; hasProgram: boolean }

/** Reads the options before the script, without those that have Python ignore its environment. */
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
      // What "-I" means besides.
      if (letter === 'I') for (const implied of 'sP') kept += kept.includes(implied) ? '' : implied
      else if (letter !== 'E') kept += letter
    }
    if (kept) options.push(`-${kept}`)
    if (needsValue) takeValue()
  }
  return { options, rest: args.slice(at), ignoresEnvironment, hasProgram }
}

/**
 * The arguments of `python` without the options that have it ignore the environment, by which the app hands it packages, and
 * whether one was there.
 */
export function withoutEnvironmentFlags(args: readonly string[]): { args: string[]; ignoresEnvironment: boolean } {
  const { ignoresEnvironment, options, rest } = readOptions(args)
  return { args: [...options, ...rest], ignoresEnvironment }
}

/** The script that a command line of `python` runs, as it is spelled there; nothing for code, a module or standard input. */
export function pythonScript(args: readonly string[]): string | undefined {
  const { hasProgram, rest } = readOptions(args)
  if (hasProgram || rest[0] === '-') return undefined
  return rest[0] === '--' ? rest[1] : rest[0]
}
