import {
  BashTransformPipeline,
  CommandCollectorPlugin,
  parse,
  type PipelineNode,
  type ScriptNode,
  type SimpleCommandNode,
  type WordNode,
} from 'just-bash'
import type { Layout, ShellFileSystem } from '../../contracts.ts'
import { operandRefusal } from '../../commands/operands.ts'
import { isQuick, systemProgram } from './command-kinds.ts'
import { literalOf, namesAny, visit } from './syntax.ts'

// Only bash is bash in every corner of its language. So a script that asks nothing of the app runs whole in the
// computer's own, held by one sandbox; the interpreter runs the others, and those too short to be worth a process.

/** The system takes no longer word. */
const MAX_SCRIPT_BYTES = 120_000
const MAX_READ_BYTES = 1_000_000

export type WholeScriptParts = {
  cwd: string
  fs: ShellFileSystem
  layout: Layout
  /** The names that only this shell answers. */
  appNames: Iterable<string>
}

/** The computer's bash, if it is the one to run a script; otherwise the interpreter has to. */
export async function ownBashFor(text: string, { appNames, cwd, fs, layout }: WholeScriptParts): Promise<string | undefined> {
  // That of macOS is too old for what agents write.
  const bash = process.platform === 'linux' ? systemProgram('bash') : undefined
  if (!bash || Buffer.byteLength(text) > MAX_SCRIPT_BYTES) return undefined
  const asksApp = namesAny([...appNames, ...JOB_COMMANDS])
  if (asksApp(text)) return undefined
  let script: ScriptNode
  try {
    script = parse(text)
  } catch {
    return bash
  }
  if (leavesRunning(script)) return undefined
  // The interpreter tells what the rules say even where a script throws its errors away.
  if (wordsOf(script).some((word) => operandRefusal(layout, fs.resolvePath(cwd, inHome(word, layout)), { follow: true }))) return undefined
  for (const file of scriptsReadBy(script)) {
    if (file === undefined) return undefined
    const place = fs.resolvePath(cwd, inHome(file, layout))
    const stats = await fs.stat(place).catch(() => undefined)
    if (stats?.isFile && stats.size <= MAX_READ_BYTES && asksApp(await fs.readFile(place).catch(() => ''))) return undefined
  }
  return bash
}

/** The names of the commands in a script, as the interpreter tells them of its own. */
export function commandNames(text: string): string[] {
  try {
    return new BashTransformPipeline().use(new CommandCollectorPlugin()).transform(text).metadata.commands
  } catch {
    // It can't be read, which bash has told.
    return []
  }
}

/** They speak of what the app runs in the background. */
const JOB_COMMANDS = ['disown', 'fg', 'jobs', 'kill', 'wait']

const inHome = (word: string, { rules }: Layout) => (/^~(?:\/|$)/.test(word) ? rules.home + word.slice(1) : word)

function leavesRunning(script: ScriptNode): boolean {
  let isFound = false
  visit(script, (node) => (isFound ||= node['type'] === 'Statement' && node['background'] === true))
  return isFound
}

/** No system has longer names. */
const MAY_BE_PATH = /^(?!.{4096})(?!.*[^/]{256})[^\n]+$/

/** All that may name a file, a variable's value included, up to what only turns out as the script runs. */
function wordsOf(script: ScriptNode): string[] {
  const words = new Set<string>()
  visit(script, (node) => {
    if (node['type'] !== 'Word' || !node['parts']) return
    const { parts } = node as unknown as WordNode
    const texts = parts.map((part) => (part.type === 'TildeExpansion' ? '~' : literalOf({ type: 'Word', parts: [part] })))
    const unknown = texts.indexOf(undefined)
    const text = texts.slice(0, unknown < 0 ? undefined : unknown).join('')
    if (text && MAY_BE_PATH.test(text)) words.add(text)
  })
  return [...words]
}

const READERS = new Set(['.', 'bash', 'sh', 'source'])

/** The files that a script has a shell read; nothing for one that only turns out as it runs. */
function scriptsReadBy(script: ScriptNode): (string | undefined)[] {
  const files: (string | undefined)[] = []
  visit(script, (node) => {
    if (node['type'] !== 'SimpleCommand') return
    const { args, name } = node as unknown as SimpleCommandNode
    const command = literalOf(name)
    if (command?.includes('/')) files.push(command)
    if (!command || !READERS.has(command)) return
    const file = args.find((arg) => !literalOf(arg)?.startsWith('-'))
    const hasText = args.some((arg) => /^-\w*c$/.test(literalOf(arg) ?? ''))
    if (file && !hasText) files.push(literalOf(file))
  })
  return files
}

const SHORT_WORDS = new Set<unknown>(['DoubleQuoted', 'Escaped', 'Literal', 'ParameterExpansion', 'SingleQuoted', 'TildeExpansion'])

/** Nothing but a few commands in a row that the interpreter answers at once and as bash does. */
export function isShort(text: string): boolean {
  try {
    return parse(text).statements.every(({ pipelines }) => pipelines.every(isQuickOne))
  } catch {
    return false
  }
}

function isQuickOne({ commands: [command, ...more], negated }: PipelineNode): boolean {
  if (command?.type !== 'SimpleCommand' || more.length > 0 || negated) return false
  const { args, assignments, name, redirections } = command
  const isPlain = args.every(({ parts }) => parts.every((part) => SHORT_WORDS.has(part.type) && !('operation' in part && part.operation)))
  return isPlain && assignments.length + redirections.length === 0 && isQuick(literalOf(name) ?? '', args)
}
