import type { SimpleCommandNode } from 'just-bash'
import { allScriptNodes, isSimpleCommand } from '../../shell/script-nodes.ts'
import type { ParsedCommand } from './shell-parser.ts'
import { wordText } from './word-text.ts'

/** Whether a command may change a file, judged by its text. An unknown program counts as one that may. */
export const mayWrite = ({ script, text }: ParsedCommand): boolean =>
  !script || text.replace(TO_NOWHERE, '').includes('>') || allScriptNodes(script).filter(isSimpleCommand).some(writes)

function writes({ args, name }: SimpleCommandNode): boolean {
  // The command only sets variables.
  if (!name) return false
  const program = wordText(name)
  if (program === undefined) return true
  return Object.hasOwn(WRITES_BY, program) ? WRITES_BY[program](args.map(wordText)) : !ONLY_READ.has(program)
}

/** Programs that only read, whatever their arguments. */
const ONLY_READ = new Set(
  '[ basename cat cd column comm cut date df diff dirname du echo egrep false fgrep file free grep head hostname id join jq less ls md5sum nl od paste printenv printf ps pwd readlink realpath rg seq sha256sum stat strings tac tail test tr true type uname uptime wc which whoami'.split(
    ' ',
  ),
)
type Words = readonly (string | undefined)[]
/** A word that is only known once the script runs could be anything, so it counts as `-i`. */
const hasWord = (kind: RegExp) => (args: Words) => args.some((word) => kind.test(word ?? '-i'))
const namesOutput = (args: Words) => args.filter((word) => !word?.startsWith('-')).length > 1
/** Programs that only read unless their arguments make them write or run something else. */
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
/** Redirections that don't write to a file. */
const TO_NOWHERE = /&?\d?>{1,2}\s*(?:\/dev\/(?:null|stderr|stdout)\b|&\d)/g
