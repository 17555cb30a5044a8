/** The flags and words that a subcommand accepts. */
export type ArgumentDescription = {
  boolean: readonly string[]
  value: readonly string[]
  /** Value flags that may be given several times. */
  repeatable: readonly string[]
  /** Without it, any number is accepted. */
  maxPositional?: number
}

export type ParsedArgs = {
  positional: string[]
  has: (flag: string) => boolean
  /** Returns the last value that was given. */
  value: (flag: string) => string | undefined
  all: (flag: string) => string[]
}

/** Parses the words after a subcommand. If they don't fit, throws an error that shows the correct form. */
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
