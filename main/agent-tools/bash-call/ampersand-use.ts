import type { SimpleCommandNode } from 'just-bash'
import { allScriptNodes, isSimpleCommand, isStatement } from '../../shell/script-nodes.ts'
import { parseCommand, type ParsedCommand } from './shell-parser.ts'
import { wordText } from './word-text.ts'

/**
 * How a command uses `&`. `trailing`: it starts one thing and leaves it running, which becomes a background process. `refused`: anything
 * more, because nobody could tell later what still runs.
 */
type AmpersandUse = 'none' | 'trailing' | 'refused'

export async function ampersandUse({ script }: ParsedCommand): Promise<AmpersandUse> {
  // Statements that leave something running, and commands that hand a shell such a script.
  const found: object[] = []
  for (const node of allScriptNodes(script))
    if (isStatement(node) ? node.background : isSimpleCommand(node) && (await handsOverBackground(node))) found.push(node)
  if (found.length === 0) return 'none'
  return found.length === 1 && found[0] === script?.statements.at(-1) ? 'trailing' : 'refused'
}

const SHELLS = new Set(['ash', 'bash', 'dash', 'ksh', 'sh', 'zsh'])
/** Stands for a word that is only known once the script runs. */
const UNKNOWN = 'x'

async function handsOverBackground({ args, name }: SimpleCommandNode): Promise<boolean> {
  const program = name && wordText(name)?.split('/').at(-1)
  if (!program || !SHELLS.has(program)) return false
  const script = commandString(args.map((arg) => wordText(arg) ?? UNKNOWN))
  return script !== undefined && (await ampersandUse(await parseCommand(script))) !== 'none'
}

const TAKES_WORD = new Set(['--init-file', '--rcfile'])

/** Returns the script that is passed to a shell with `-c`, if any. */
export function commandString(args: readonly string[]): string | undefined {
  let isCommand = false
  let index = 0
  for (; index < args.length; index++) {
    const word = args[index]
    if (word === '--' || word === '-') {
      index++
      break
    }
    if (word.startsWith('--')) {
      if (TAKES_WORD.has(word)) index++
      continue
    }
    if (word.length < 2 || !/^[-+]/.test(word)) break
    for (const letter of word.slice(1)) {
      if (letter === 'c' && word.startsWith('-')) isCommand = true
      if (letter === 'o' || letter === 'O') index++
    }
  }
  return isCommand ? args[index] : undefined
}
