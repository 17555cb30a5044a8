import path from 'node:path'
import { BashTransformPipeline, CommandCollectorPlugin, parse, type PipelineNode, type ScriptNode, type WordNode } from 'just-bash'
import { isThere } from '@tesselwick/shared/processes/is-there.ts'
import { entriesAt, statsAt } from '../../../permissions/places/host-paths.ts'
import type { Layout, ShellCommand, ShellFileSystem } from '../../contracts.ts'
import { repositoriesIn, takenBy } from '../../commands/git/remove-repositories.ts'
import { operandRefusal, walkBounds } from '../../commands/operands.ts'
import { standingInstructionsPath } from '../../file-system/standing-instructions.ts'
import { canonicalPathInChat, hostPathIn } from '../../paths/layout.ts'
import { hasMadeIn } from '../../paths/repositories-made.ts'
import { allScriptNodes, isSimpleCommand, isStatement } from '../../script-nodes.ts'
import { isQuick, namesOfApp, systemProgram } from './command-kinds.ts'
import { literalTextOf, mentionsAnyOf, type WordPart } from './syntax.ts'

// Only bash supports all of bash's language. So scripts that don't need the app run as a whole in the computer's own bash, inside one
// sandbox. The interpreter runs all others, and those that are too short to be worth a process.

/** The system doesn't accept a longer argument. */
const MAX_SCRIPT_BYTES = 120_000
const MAX_READ_BYTES = 1_000_000

type WholeScriptParts = {
  cwd: string
  env: Record<string, string>
  fs: ShellFileSystem
  layout: Layout
  /** The app's own commands. */
  commands: ReadonlyMap<string, ShellCommand>
}

/** The computer's bash if it can run a script; undefined if the interpreter has to. */
export async function ownBashFor(text: string, { commands, cwd, env, fs, layout }: WholeScriptParts): Promise<string | undefined> {
  // The bash of macOS is too old for what agents write.
  const bash = process.platform === 'linux' ? systemProgram('bash') : undefined
  if (!bash || Buffer.byteLength(text) > MAX_SCRIPT_BYTES) return undefined
  const namesApp = mentionsAnyOf([...namesOfApp(commands), ...TOLD_BY_NAME])
  const asksApp = (script: string) => namesApp(script) || RUNS_PYTHON_FILE.test(script)
  if (asksApp(text)) return undefined
  let script: ScriptNode
  try {
    script = parse(text)
  } catch {
    return bash
  }
  if (leavesRunning(script) || callsSystemProgram(script, commands)) return undefined
  // If the script names a closed path, use the interpreter. It reports what the rules say even if the script discards errors or only checks
  // what exists.
  const words = [...namedWords(script, env), { text: cwd, isWhole: true }].filter(({ text }) => !text.startsWith('/dev/'))
  const placeOf = (text: string) => fs.resolvePath(cwd, text)
  const named = [...words.map(({ text }) => text), ...(await linksIn(hostPathIn(layout, cwd)))]
  if (named.some((text) => operandRefusal(layout, placeOf(text), { follow: true }))) return undefined
  // Only the shell's own `rm` can remove a repository of the chat, and it knows which ones it can't remove.
  if (takesRepository(script, text, { cwd, env, layout })) return undefined
  if (REMOVES.test(text) && hasMadeIn(layout, foldersNamedIn(text, { cwd, env, layout }))) return undefined
  if (mayLeadToClosed(text, words, { layout, placeOf })) return undefined
  // Only the interpreter's commands can change the instructions for all chats.
  const standing = standingInstructionsPath()
  const around = [standing, path.dirname(standing)]
  if (text.includes(path.basename(standing)) && named.some((each) => around.includes(path.resolve(hostPathIn(layout, placeOf(each))))))
    return undefined
  for (const file of scriptsReadBy(script)) {
    if (file === undefined) return undefined
    const place = placeOf(file)
    const stats = await fs.stat(place).catch(() => undefined)
    const read = stats?.isFile && stats.size <= MAX_READ_BYTES ? await fs.readFile(place).catch(() => '') : ''
    // A binary file isn't a script, whatever words it contains.
    if (!read.includes('\0') && asksApp(read)) return undefined
  }
  return bash
}

/** Whether a script removes or moves what could be a folder with a repository that programs can't change. */
function takesRepository(script: ScriptNode, text: string, at: Pick<WholeScriptParts, 'cwd' | 'env' | 'layout'>): boolean {
  const startsOf = (words: readonly WordNode[]) => words.map(({ parts }) => startOf(parts, at.env).text)
  // A word that begins with a variable can begin with whatever the script gives to one.
  const given = Array.from(allScriptNodes(script), (node) => {
    if (node.type === 'Assignment')
      return startsOf([node['value'] as WordNode | null, node['array'] as WordNode[] | null].flat().filter((word) => word !== null))
    return node.type === 'For' ? startsOf((node['words'] as WordNode[] | null) ?? []) : []
  }).flat()
  const taken = Array.from(allScriptNodes(script).filter(isSimpleCommand), ({ args, name }) =>
    takenBy(literalTextOf(name) ?? '', startsOf(args)).flatMap((text) => text || given),
  )
    .flat()
    .filter(Boolean)
  if (taken.length === 0) return false
  const folders = [hostPathIn(at.layout, at.cwd), ...foldersNamedIn(text, at)]
  const starts = taken.flatMap((word) =>
    word.startsWith('/') ? hostPathIn(at.layout, word) : folders.map((folder) => path.resolve(folder, word)),
  )
  return repositoriesIn(at.layout).some(({ path: place }) => starts.some((start) => path.dirname(place).startsWith(start)))
}

/** The folders that a script names, for example to work in them. */
export function foldersNamedIn(text: string, { cwd, env, layout }: Pick<WholeScriptParts, 'cwd' | 'env' | 'layout'>): string[] {
  const folders: string[] = []
  try {
    for (const word of namedWords(parse(text), env))
      for (const around of new Set([hostPathIn(layout, cwd), folders.at(-1) ?? []].flat())) {
        const place = word.text.startsWith('/') ? hostPathIn(layout, word.text) : path.resolve(around, word.text)
        if (word.isWhole && !folders.includes(place) && statsAt(place)?.isDirectory()) folders.push(place)
      }
  } catch {
    // The script can't be parsed. bash reports that.
  }
  return folders
}

/** The names of the commands in a script, as the interpreter finds them. */
export function commandNames(text: string): string[] {
  try {
    return new BashTransformPipeline().use(new CommandCollectorPlugin()).transform(text).metadata.commands
  } catch {
    // The script can't be parsed. bash has already reported that.
    return []
  }
}

const REMOVES = /\brm\b/

/** These commands act on the app's background processes, or explain why they don't work here. */
const TOLD_BY_NAME = ['disown', 'fg', 'jobs', 'kill', 'killall', 'pkill', 'tesselwick', 'wait', 'xdg-open']

/** A Python file may send requests to the app, which only works if the file is run as a separate program. */
const RUNS_PYTHON_FILE =
  /\bpython[\d.]*(?:[ \t]+-(?!c\b|[ \t])\S+){0,9}[ \t]+[^-\s<>|;&)]|(?:^|[\n;|&(]|\b(?:do|then|else|exec|xargs)\b)[ \t]{0,99}[^\s;|&(]{0,300}\/[^\s/;|&(]{1,255}\.py\b/

/** Commands that start walking at the folder given to them. */
const STARTS_AT_ROOT = /\b(?:cd|du|find|grep|ls|tree)\b[^|;&\n]{0,99}[ \t]\/(?=\s|$)/

/** The links in a folder. A pattern in the script may match them, and each can lead anywhere. */
async function linksIn(folder: string): Promise<string[]> {
  // If the folder can't be listed, the script's own commands report it.
  return (await entriesAt(folder)).flatMap((entry) => (entry.isSymbolicLink() ? [entry.name] : []))
}

/**
 * Whether a script names a folder that contains closed ones, or the beginning of their names. The script might build the rest of the name
 * itself.
 */
function mayLeadToClosed(
  script: string,
  words: readonly NamedWord[],
  { layout, placeOf }: { layout: Layout; placeOf: (text: string) => string },
): boolean {
  const { closed } = walkBounds(layout)
  return words.some(({ isWhole, text }) => {
    const named = hostPathIn(layout, placeOf(text))
    const place = canonicalPathInChat(layout, named) ?? named
    // In most scripts, a single slash doesn't stand for the root folder.
    if (place === '/' && !STARTS_AT_ROOT.test(script)) return false
    const start = isWhole || text.endsWith('/') ? `${place}/`.replace('//', '/') : place
    return closed.some((folder) => folder.startsWith(start) && isThere(folder))
  })
}

const leavesRunning = (script: ScriptNode): boolean => allScriptNodes(script).some((node) => isStatement(node) && node.background)

/**
 * Whether a script calls one of these programs. Their names are everyday words, and inside a sandbox they still partly work. So only an
 * actual call counts.
 */
const callsSystemProgram = (script: ScriptNode, commands: ReadonlyMap<string, ShellCommand>): boolean =>
  allScriptNodes(script).some((node) => isSimpleCommand(node) && commands.get(literalTextOf(node.name) ?? '')?.program === 'system')

/** Commands that run the script in the file they are given. */
const RUN_A_FILE = new Set(['.', 'bash', 'sh', 'source'])

/** The files that a shell in the script reads. Undefined for a file that is only known while the script runs. */
function scriptsReadBy(script: ScriptNode): (string | undefined)[] {
  const files: (string | undefined)[] = []
  for (const { args, name } of allScriptNodes(script).filter(isSimpleCommand)) {
    const command = literalTextOf(name)
    if (command?.includes('/')) files.push(command)
    if (!command || !RUN_A_FILE.has(command)) continue
    const file = args.find((arg) => !literalTextOf(arg)?.startsWith('-'))
    const hasText = args.some((arg) => /^-\w*c$/.test(literalTextOf(arg) ?? ''))
    if (file && !hasText) files.push(literalTextOf(file))
  }
  return files
}

const SHORT_WORDS = new Set<unknown>(['DoubleQuoted', 'Escaped', 'Literal', 'ParameterExpansion', 'SingleQuoted', 'TildeExpansion'])

/** Whether a script has only a few commands in a row that the interpreter runs immediately, and with the same result as bash. */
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
  return isPlain && assignments.length + redirections.length === 0 && isQuick(literalTextOf(name) ?? '', args)
}

/** The text of a word up to the first part that is only known while the script runs. */
type NamedWord = { text: string; isWhole: boolean }

/** No system allows longer names. */
const MAY_BE_PATH = /^(?!.{4096})(?!.*[^/]{256})[^\n]+$/

/** Everything that may name a file or folder, including the values of variables and the arguments of nested commands. */
function namedWords(script: ScriptNode, env: Readonly<Record<string, string>>): NamedWord[] {
  const words = new Map<string, NamedWord>()
  for (const { parts, type } of allScriptNodes(script)) {
    if (type !== 'Word' || !parts) continue
    const word = startOf(parts as WordPart[], env)
    // For `if=/some/file` and `--output=/some/file`.
    for (const text of [word.text, word.text.replace(/^[\w-]+=/, '')])
      if (MAY_BE_PATH.test(text)) words.set(`${text}\0${word.isWhole}`, { ...word, text })
  }
  return [...words.values()]
}

function startOf(parts: readonly WordPart[], env: Readonly<Record<string, string>>): NamedWord {
  let text = ''
  for (const part of parts) {
    const known = part.type === 'DoubleQuoted' ? startOf(part.parts, env) : { text: valueOf(part, env), isWhole: true }
    if (known.text === undefined) return { text, isWhole: false }
    text += known.text
    if (!known.isWhole) return { text, isWhole: false }
  }
  return { text, isWhole: true }
}

function valueOf(part: WordPart, env: Readonly<Record<string, string>>): string | undefined {
  if (part.type === 'Literal' || part.type === 'SingleQuoted' || part.type === 'Escaped') return part.value
  if (part.type === 'TildeExpansion') return part.user ? undefined : env['HOME']
  return part.type === 'ParameterExpansion' && !part.operation ? env[part.parameter] : undefined
}
