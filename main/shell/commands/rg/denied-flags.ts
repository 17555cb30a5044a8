/** Options that make ripgrep start another program: for each file, for archives, and to find out the computer's name. */
const DENIED_LONG_FLAGS = new Set(['--hostname-bin', '--pre', '--search-zip'])
const DENIED_SHORT_FLAG = 'z'
/** Letters that take the rest of the argument as their value. */
const VALUE_SHORT_FLAGS = new Set('ABCEMTdefgjmrt')

/** The option in an argument that makes ripgrep run a program; undefined if there is none. */
export function deniedFlag(arg: string): string | undefined {
  if (arg.startsWith('--')) {
    const [name] = arg.split('=', 1)
    return DENIED_LONG_FLAGS.has(name) ? name : undefined
  }
  return optionLettersOf(arg).includes(DENIED_SHORT_FLAG) ? `-${DENIED_SHORT_FLAG}` : undefined
}

/** The option letters in an argument, up to the one that takes the rest as its value. */
export function optionLettersOf(arg: string): string[] {
  if (!arg.startsWith('-') || arg.startsWith('--')) return []
  const letters = Array.from(arg.slice(1))
  const end = letters.findIndex((letter) => VALUE_SHORT_FLAGS.has(letter))
  return end < 0 ? letters : letters.slice(0, end + 1)
}
