/** What the words of a subcommand may be. */
export type ArgumentDescription = {
  boolean: readonly string[]
  value: readonly string[]
  /** Value flags that may be given several times. */
  repeatable: readonly string[]
  /** Absent: as many as are given. */
  maxPositional?: number
}

export type ParsedArgs = {
  positional: string[]
  has: (flag: string) => boolean
  /** The last value that was given. */
  value: (flag: string) => string | undefined
  all: (flag: string) => string[]
}

/** Reads the words after a subcommand. What does not fit is thrown with the form that the subcommand takes. */
export function parseArgs(description: ArgumentDescription, words: readonly string[], name: string, form: string): ParsedArgs {
  const refuse = (message: string) => new Error(`${message}\n\n${form}`)
  const positional: string[] = []
  const given = new Map<string, string[]>()
  const left = words.values()
  for (const word of left) {
    if (word === '--') {
      positional.push(...left)
      break
    }
    const [, flag, inline] = /^--([^=]+)(?:=(.*))?$/s.exec(word) ?? []
    if (flag === undefined) positional.push(word)
    else if (inline === undefined && description.boolean.includes(flag)) given.set(flag, [])
    else if (description.value.includes(flag)) {
      const value = inline ?? left.next().value
      if (value === undefined) throw refuse(`${word} needs a value.`)
      given.set(flag, description.repeatable.includes(flag) ? [...(given.get(flag) ?? []), value] : [value])
    } else throw refuse(`unknown flag --${flag} on \`${name}\`.`)
  }
  const unexpected = positional.slice(description.maxPositional ?? positional.length)
  if (unexpected.length) throw refuse(`${unexpectedArguments(unexpected)} on \`${name}\`.`)
  return {
    positional,
    has: (flag) => given.has(flag),
    value: (flag) => given.get(flag)?.at(-1),
    all: (flag) => given.get(flag) ?? [],
  }
}

export const unexpectedArguments = (words: readonly string[]): string =>
  `unexpected argument${words.length === 1 ? '' : 's'} ${words.map((word) => `"${word}"`).join(', ')}`
