import { parse, type CommandNode, type ScriptNode, type SimpleCommandNode, type StatementNode, type WordNode } from 'just-bash'
import { allScriptNodes, isSimpleCommand } from '../../script-nodes.ts'
import { literal, literalTextOf, type WordPart } from './syntax.ts'

// Rewrites what the interpreter silently reads differently from bash, so that the result is the same.

/** Completes `{1..20000}`, and makes patterns that end with a slash match only folders. */
export function spellForInterpreter(script: ScriptNode): ScriptNode {
  for (const node of allScriptNodes(script)) {
    if (node.type === 'BraceExpansion') node['items'] = (node['items'] as BraceItem[]).flatMap(splitRange)
    if (isSimpleCommand(node)) Object.assign(node, findingFolders(node))
    const words = node.type === 'For' ? (node['words'] as WordNode[] | null) : null
    if (!words?.length || !words.every(isFolderPattern)) continue
    const variable = String(node['variable'])
    // The interpreter ignores a slash at the end of a pattern.
    const onlyFolders = parse(`if [[ -d $${variable} || ! -e $${variable} ]]; then ${variable}=$${variable}/; else continue; fi`).statements
    node['body'] = [...onlyFolders, ...(node['body'] as StatementNode[])]
  }
  return script
}

/** Puts loops that collect the matches before a command with such patterns. */
function findingFolders(command: SimpleCommandNode): CommandNode {
  const loops: StatementNode[] = []
  const args = command.args.map((arg, index) => {
    if (!isFolderPattern(arg)) return arg
    const found = `tesselwick_folders${index}`
    const [emptied, loop] = parse(`${found}=(); for tesselwick_folder in x; do ${found}+=("$tesselwick_folder"); done`).statements
    const [gathering] = loop.pipelines[0].commands
    loops.push(emptied, { ...loop, pipelines: [{ ...loop.pipelines[0], commands: [{ ...gathering, words: [arg] } as CommandNode] }] })
    return word(`"\${${found}[@]}"`)
  })
  if (loops.length === 0) return command
  const [last] = parse(':').statements
  const body = [...loops, { ...last, pipelines: [{ ...last.pipelines[0], commands: [{ ...command, args }] }] }]
  return { type: 'Group', body, redirections: [] }
}

const word = (text: string) => (parse(`: ${text}`).statements[0].pipelines[0].commands[0] as SimpleCommandNode).args[0]

function isFolderPattern({ parts }: WordNode): boolean {
  const last = parts.at(-1)
  return last?.type === 'Literal' && last.value.endsWith('/') && parts.some(({ type }) => type === 'Glob')
}

type BraceItem = Extract<WordPart, { type: 'BraceExpansion' }>['items'][number]

/** The interpreter cuts off ranges at this length. */
const MAX_RANGE = 10_000
/** More parts aren't needed: the interpreter refuses this many with an error. */
const MAX_RANGES = 11

function splitRange(item: BraceItem): BraceItem[] {
  if (item.type !== 'Range' || typeof item.start !== 'number' || typeof item.end !== 'number') return [item]
  const { end, start } = item
  const step = Math.abs(item.step || 1) * (start <= end ? 1 : -1)
  const count = Math.floor((end - start) / step) + 1
  const from = (index: number) => start + index * MAX_RANGE * step
  return Array.from({ length: Math.min(Math.ceil(count / MAX_RANGE), MAX_RANGES) }, (_none, index) => ({
    ...item,
    start: from(index),
    end: (index + 1) * MAX_RANGE >= count ? end : from(index + 1) - step,
  }))
}

/**
 * The interpreter's `xargs` knows `-I {}` and `-n 1`, but not `-I{}` and `-0n1`. With `-I`, it takes single words instead of whole lines.
 */
export function spellXargs(args: WordNode[]): WordNode[] {
  const options: WordNode[] = []
  let index = 0
  for (; literalTextOf(args[index] ?? null)?.startsWith('-'); index++) {
    const [, flags, value] = /^-([0rt]*[InPd])(.*)$/s.exec(literalTextOf(args[index]) ?? '') ?? []
    if (flags === undefined) options.push(args[index])
    else options.push(...flags.split('').map((flag) => literal(`-${flag}`)), value ? literal(value) : (args[++index] ?? literal('')))
  }
  const has = (flag: RegExp) => options.some((option) => flag.test(literalTextOf(option) ?? ''))
  const takesLines = has(/^-I$/) && !has(/^-[rt]*[0d]/)
  return [...(takesLines ? [literal('-d'), literal('\n')] : []), ...options, ...args.slice(index)]
}
