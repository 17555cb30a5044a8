import { isGlobalFlag, parseAgentBrowserArgs } from './invocation.ts'
import { refusal } from './refusal.ts'
import { typedText } from './typed-text.ts'

export type Respelled = { args: string[] } | { error: string }

/**
 * The words as the program must get them. It knows no `--`: what stands behind it would count as flags again, another chat's session
 * among them. A text to type goes to it as one word, and any other word that it would take for a flag is refused.
 */
export function wordsForProgram(args: readonly string[]): Respelled {
  const { endOfOptions, globalFlags, subArgs, subcommand } = parseAgentBrowserArgs(args)
  if (endOfOptions === args.length) return { args: [...args] }
  const typed = typedText(args)
  if (typed) {
    const { clear, delay, selector, text } = typed
    if (isFlagToProgram(text)) return takenForFlag(text)
    const own = [
      ...(selector === undefined ? [] : [selector]),
      ...(clear ? ['--clear'] : []),
      ...(delay === undefined ? [] : ['--delay', delay]),
    ]
    const global = globalFlags.flatMap(({ index, valueIndex }) => [args[index], ...(valueIndex === undefined ? [] : [args[valueIndex]])])
    return { args: [...global, ...subArgs.slice(0, subcommand === 'keyboard' ? 2 : 1).map(({ value }) => value), ...own, text] }
  }
  const behind = args.slice(endOfOptions + 1)
  const flag = behind.find(isFlagToProgram)
  return flag === undefined ? { args: [...args.slice(0, endOfOptions), ...behind] } : takenForFlag(flag)
}

const isFlagToProgram = (word: string) => isGlobalFlag(word) || ['--clear', '--delay', '--help', '-h'].includes(word)

const takenForFlag = (word: string) => ({
  error: refusal(`'${word}' is a flag of this command wherever it stands, so it cannot be given as text.`),
})
