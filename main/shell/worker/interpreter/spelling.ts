import { parse, type ScriptNode, type StatementNode, type WordNode } from 'just-bash'
import { literal, literalOf, visit, type WordPart } from './syntax.ts'

// What the interpreter reads otherwise than bash, and tells nobody, is spelled so that the same comes of it.

/** Has `{1..20000}` come whole, and a loop over a pattern that ends with a slash go over folders alone. */
export function spellForInterpreter(script: ScriptNode): ScriptNode {
  visit(script, (node) => {
    if (node['type'] === 'BraceExpansion') node['items'] = (node['items'] as BraceItem[]).flatMap(splitRange)
    const words = node['type'] === 'For' ? (node['words'] as WordNode[] | null) : null
    if (!words?.length || !words.every(isFolderPattern)) return
    const variable = String(node['variable'])
    // The interpreter matches as if the slash at the end were not there.
    const onlyFolders = parse(`[[ -d $${variable} ]] || continue; ${variable}=$${variable}/`).statements
    node['body'] = [...onlyFolders, ...(node['body'] as StatementNode[])]
  })
  return script
}

function isFolderPattern({ parts }: WordNode): boolean {
  const last = parts.at(-1)
  return last?.type === 'Literal' && last.value.endsWith('/') && parts.some(({ type }) => type === 'Glob')
}

type BraceItem = Extract<WordPart, { type: 'BraceExpansion' }>['items'][number]

/** The interpreter ends a range there. */
const MAX_RANGE = 10_000
/** It refuses, and says so, what has more in all than these hold. */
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

/** The interpreter's `xargs` knows `-I {}` and `-n 1`, not `-I{}` and `-0n1`, and has `-I` take single words for whole lines. */
export function spellXargs(args: WordNode[]): WordNode[] {
  const options: WordNode[] = []
  let index = 0
  for (; literalOf(args[index] ?? null)?.startsWith('-'); index++) {
    const [, flags, value] = /^-([0rt]*[InPd])(.*)$/s.exec(literalOf(args[index]) ?? '') ?? []
    if (flags === undefined) options.push(args[index])
    else options.push(...flags.split('').map((flag) => literal(`-${flag}`)), value ? literal(value) : (args[++index] ?? literal('')))
  }
  const has = (flag: RegExp) => options.some((option) => flag.test(literalOf(option) ?? ''))
  const takesLines = has(/^-I$/) && !has(/^-[rt]*[0d]/)
  return [...(takesLines ? [literal('-d'), literal('\n')] : []), ...options, ...args.slice(index)]
}
