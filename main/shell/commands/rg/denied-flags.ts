/** By which ripgrep starts another program: for each file, for what is packed, and to learn the computer's name. */
const DENIED_LONG_FLAGS = new Set(['--hostname-bin', '--pre', '--search-zip'])
const DENIED_SHORT_FLAG = 'z'
/** The rest of such a cluster is the letter's value. */
const VALUE_SHORT_FLAGS = new Set('ABCEMTdefgjmrt')

/** The option by which an argument has ripgrep run a program, or nothing. */
export function deniedFlag(arg: string): string | undefined {
  if (arg.startsWith('--')) {
    const [name] = arg.split('=', 1)
    return DENIED_LONG_FLAGS.has(name) ? name : undefined
  }
  return lettersOf(arg).includes(DENIED_SHORT_FLAG) ? `-${DENIED_SHORT_FLAG}` : undefined
}

/** The option letters of one argument, up to the one that takes the rest as its value. */
export function lettersOf(arg: string): string[] {
  if (!arg.startsWith('-') || arg.startsWith('--')) return []
  const letters = Array.from(arg.slice(1))
  const end = letters.findIndex((letter) => VALUE_SHORT_FLAGS.has(letter))
  return end < 0 ? letters : letters.slice(0, end + 1)
}
