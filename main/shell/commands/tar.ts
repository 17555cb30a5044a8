// Parses `tar` command lines. The computer's own tar may only read and write what this finds in them.

/** The letters that choose what tar does. `u` and `A` exist only in GNU's version. */
const MODES = new Set('Acdrtux')
const LONG_MODES: Readonly<Record<string, string>> = {
  '--append': 'r',
  '--catenate': 'A',
  '--compare': 'd',
  '--concatenate': 'A',
  '--create': 'c',
  '--diff': 'd',
  '--extract': 'x',
  '--get': 'x',
  '--list': 't',
  '--update': 'u',
}

/** The letters that take a value. The tar of macOS and Windows differs from that of Linux. */
const GNU_VALUE_FLAGS = new Set('bCfFgHIKLNTVX')
const BSD_VALUE_FLAGS = new Set('bCfIsTX')
const valueFlags = (platform: NodeJS.Platform = process.platform): ReadonlySet<string> =>
  platform === 'linux' ? GNU_VALUE_FLAGS : BSD_VALUE_FLAGS

/** Rewrites an old-style first argument, as in `czf out.tgz dir`, as options with dashes. */
export function tarWithDashedOptions(args: readonly string[], platform?: NodeJS.Platform): string[] {
  const [first = '', ...rest] = args
  if (!/^[a-z]+$/i.test(first)) return [...args]
  const takesValue = valueFlags(platform)
  const options = Array.from(first, (letter) => {
    const value = takesValue.has(letter) ? rest.shift() : undefined
    return value === undefined ? [`-${letter}`] : [`-${letter}`, value]
  })
  return [...options.flat(), ...rest]
}

type TarOptions = { mode?: string; archives: string[]; folders: string[]; toStdout: boolean }

/** Parses a command line with dashed options. Leaves out the names of members. */
export function tarOptions(args: readonly string[], platform?: NodeJS.Platform): TarOptions {
  const takesValue = valueFlags(platform)
  const read: TarOptions = { archives: [], folders: [], toStdout: false }
  const take = (letter: string, value: string | undefined) => {
    if (value === undefined) return
    if (letter === 'f') read.archives.push(value)
    if (letter === 'C') read.folders.push(value)
  }
  for (let index = 0; index < args.length; index++) {
    const arg = args[index]
    if (arg === '--') break
    if (arg.startsWith('--')) {
      const equals = arg.indexOf('=')
      const name = equals < 0 ? arg : arg.slice(0, equals)
      if (Object.hasOwn(LONG_MODES, name)) read.mode = LONG_MODES[name]
      if (name === '--to-stdout') read.toStdout = true
      const letter = name === '--file' ? 'f' : name === '--directory' ? 'C' : undefined
      if (letter) take(letter, equals < 0 ? args[++index] : arg.slice(equals + 1))
    } else if (arg.startsWith('-')) {
      for (let at = 1; at < arg.length; at++) {
        const letter = arg[at]
        if (MODES.has(letter)) read.mode = letter
        if (letter === 'O') read.toStdout = true
        if (!takesValue.has(letter)) continue
        take(letter, arg.slice(at + 1) || args[++index])
        break
      }
    }
  }
  return read
}
