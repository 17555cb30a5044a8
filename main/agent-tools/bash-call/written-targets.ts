/*
 * Reads a parsed command without running it, and lists the paths that its text says it will write.
 * Redirections and simple commands are read separately, and each word goes through `wordText`, so
 * a path that only running would tell becomes undefined. `namedBy` picks the words by program,
 * with `intoFolder` for copies and moves, and `known` drops the gaps and the repeats at the end.
 */
import path from 'node:path'
import type { WordNode } from 'just-bash'
import { allScriptNodes, isSimpleCommand } from '../../shell/script-nodes.ts'
import type { ParsedCommand } from './shell-parser.ts'
import { wordText } from './word-text.ts'

type Redirection = { type: 'Redirection'; operator: string; target: WordNode | { type: 'HereDoc' } }
const isRedirection = (node: { type: string }): node is Redirection => node.type === 'Redirection'

/** The words by which a command names the files that it writes to, and those that it replaces by moving others there. */
type Targets = { written: string[]; replaced: string[] }

export function writtenTargets({ script }: ParsedCommand): Targets {
  // Made an array because it is gone through twice, and an iterator would be used up after the
  // first pass.
  const nodes = allScriptNodes(script).toArray()
  const redirected = nodes
    .filter(isRedirection)
    .flatMap(({ operator, target }) => (operator.includes('>') && 'parts' in target ? [wordText(target)] : []))
  const named = nodes.filter(isSimpleCommand).map(({ args, name }) => {
    const program = name ? wordText(name) : undefined
    return { isMove: program === 'mv', words: namedBy(program, args.map(wordText)) }
  })
  // A group without members is missing from the result, hence the defaults.
  const { moves = [], others = [] } = Object.groupBy(named, ({ isMove }) => (isMove ? 'moves' : 'others'))
  return {
    written: known([...redirected, ...others.flatMap(({ words }) => words)]),
    replaced: known(moves.flatMap(({ words }) => words)),
  }
}

/**
 * An undefined or empty word becomes an empty list, which `flatMap` removes.
 */
const known = (words: Words): string[] => Array.from(new Set(words)).flatMap((word) => word || [])

type Words = readonly (string | undefined)[]

/** Programs that write to all files in their arguments. `sed` and `perl` do with `-i`. */
const WRITES_ALL = new Set(['tee', 'truncate'])
const PUTS_INTO_LAST = new Set(['cp', 'ffmpeg', 'install', 'ln', 'mv'])

function namedBy(program: string | undefined, args: Words): Words {
  const isInput = (at: number) => program === 'ffmpeg' && args[at - 1] === '-i'
  // Unknown words stay in, so that an unknown last operand isn't replaced by the one before it.
  const operands = args.filter((word, at) => !word?.startsWith('-') && !isInput(at))
  const outputs = args.flatMap((word, at) =>
    word === '-o' || word === '-O' || word === '--output' ? [args[at + 1]] : (/^(?:--output=|of=)(.+)/s.exec(word ?? '')?.[1] ?? []),
  )
  if (program === undefined) return outputs
  const inPlace = (program === 'sed' || program === 'perl') && args.some((word) => /^(?:-[a-zA-Z]*i|--in-place)/.test(word ?? ''))
  if (WRITES_ALL.has(program) || inPlace) return [...operands, ...outputs]
  if (!PUTS_INTO_LAST.has(program)) return outputs
  const [folder, sources] = intoFolder(args, operands)
  // Text can't tell whether the target is a folder, so both readings are listed: `cp a/x.txt out`
  // gives `out` and `out/x.txt`.
  return [...outputs, folder, ...sources.map((source) => folder && source && path.posix.join(folder, path.posix.basename(source)))]
}

/** The target of a copy or move, which may be a folder, and what is put there. */
function intoFolder(args: Words, operands: Words): [string | undefined, Words] {
  const option = args.findIndex((word) => word === '-t' || word?.startsWith('--target-directory'))
  if (option < 0) return [operands.at(-1), operands.slice(0, -1)]
  const folder = /=(.*)/s.exec(args[option] ?? '')?.[1] ?? args[option + 1]
  // The folder after `-t` is an operand too: `mv -t out a.txt` leaves only `a.txt` as a source.
  return [folder, operands.filter((word) => word !== folder)]
}
