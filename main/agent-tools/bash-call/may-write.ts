import type { SimpleCommandNode } from 'just-bash'
import { isSimpleCommand, nodesIn } from './script-nodes.ts'
import { shellParser } from './shell-parser.ts'
import { wordText } from './word-text.ts'

/** Whether a command may change a file, as far as its words tell: a program that nobody knows may. */
export async function mayWrite(command: string): Promise<boolean> {
  if (command.replace(TO_NOWHERE, '').includes('>')) return true
  const parse = await shellParser()
  try {
    return nodesIn(parse(command)).filter(isSimpleCommand).some(writes)
  } catch {
    return true
  }
}

function writes({ args, name }: SimpleCommandNode): boolean {
  // It only sets variables.
  if (!name) return false
  const program = wordText(name)
  if (program === undefined) return true
  return Object.hasOwn(WRITES_BY, program) ? WRITES_BY[program](args.map(wordText)) : !READERS.has(program)
}

/** They only look, whatever their arguments. */
const READERS = new Set(
  '[ basename cat cd column comm cut date df diff dirname du echo egrep false fgrep file free grep head hostname id join jq less ls md5sum nl od paste printenv printf ps pwd readlink realpath rg seq sha256sum stat strings tac tail test tr true type uname uptime wc which whoami'.split(
    ' ',
  ),
)
type Words = readonly (string | undefined)[]
/** A word that only running the script would tell may be any. */
const hasWord = (kind: RegExp) => (args: Words) => args.some((word) => kind.test(word ?? '-i'))
const namesOutput = (args: Words) => args.filter((word) => !word?.startsWith('-')).length > 1
/** They only look, unless their arguments tell them to write, or to run something else. */
const WRITES_BY: Readonly<Record<string, (args: Words) => boolean>> = {
  awk: hasWord(/^(?:-i|--include)|\bsystem\s*\(/),
  env: (args) => args.length > 0,
  find: hasWord(/^-(?:delete|exec|execdir|fls|fprint|fprintf|ok|okdir)/),
  pdftotext: (args) => args.at(-1) !== '-',
  sed: hasWord(/^(?:-[a-zA-Z]*i|--in-place)|(?:^|[;}/])w\s/),
  sort: hasWord(/^(?:-[a-zA-Z]*o|--output)/),
  tree: hasWord(/^-o/),
  uniq: namesOutput,
  xxd: namesOutput,
}
/** Redirections that write no file. */
const TO_NOWHERE = /&?\d?>{1,2}\s*(?:\/dev\/(?:null|stderr|stdout)\b|&\d)/g
