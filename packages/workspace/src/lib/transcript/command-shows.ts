import { simpleCommandsIn } from './command-line.ts'

/** A browser page that a command controls. */
export type ShownPage = { kind: 'page'; changesPage: boolean; url?: string }
/** The names of the tasks that a command starts. Empty for tasks without a name. */
export type TaskCall = { names: string[] }

/** The subcommands of `agent-browser` that change the page or open another one. All others only read. */
const CHANGES_THE_PAGE = new Set(
  'back check click dblclick drag eval fill forward goto key keyboard keydown navigate open press pushstate reload'
    .concat(' select swipe tap type uncheck upload')
    .split(' '),
)
/** This subcommand finds an element and then does what a later word says. */
const FINDS_FIRST = 'find'

/** Words that may come before a program's name: assignments, keywords, and programs that run others. */
const BEFORE_A_PROGRAM = /^(?:\w+=.*|[{!]|if|then|elif|else|do|while|until|time|command|exec|env|nohup|timeout|xargs|-.*|\d[\d.]*[smhd]?)$/s
const WEB_ADDRESS = /https?:\/\/[^\s'"<>`\\]+/i

/** The page that a shell command controls, or nothing. */
export function commandShows(command: string): ShownPage | undefined {
  const commands = simpleCommandsIn(command)
  if (commands.some(startsATask)) return undefined
  const driving = commands.flatMap((words) => wordsAfter(words, 'agent-browser') ?? [])
  if (!driving.length && !commands.some((words) => wordsAfter(words, 'agent-browser'))) return undefined
  const url = addressIn(driving) ?? addressIn(commands.flat())
  const changesPage = commands.some((words) => changes(wordsAfter(words, 'agent-browser') ?? []))
  return { kind: 'page', changesPage, ...(url === undefined ? {} : { url }) }
}

/** The tasks that a command starts, or nothing. */
export function taskCallOf(command: string): TaskCall | undefined {
  const names = simpleCommandsIn(command).filter(startsATask).map(taskName)
  return names.length ? { names } : undefined
}

function taskName(words: string[]): string {
  const at = words.findIndex((word) => word === '--name' || word.startsWith('--name='))
  const name = at < 0 ? '' : words[at] === '--name' ? (words[at + 1] ?? '') : words[at].slice('--name='.length)
  return FILLED_IN_LATER.test(name) ? '' : name.trim()
}

/** Matches variables and nested commands, whose values only the shell knows. */
const FILLED_IN_LATER = /\$[a-z_{(]|`/i

function startsATask(words: string[]): boolean {
  const [task, does] = wordsAfter(words, 'tesselwick') ?? []
  return task === 'task' && does === 'new'
}

function wordsAfter(words: string[], program: string): string[] | undefined {
  const at = words.findIndex((word) => !BEFORE_A_PROGRAM.test(word))
  return at >= 0 && words[at] === program ? words.slice(at + 1) : undefined
}

const addressIn = (words: string[]) => words.map((word) => WEB_ADDRESS.exec(word)?.[0]).find((address) => address !== undefined)

function changes(words: string[]): boolean {
  // A word after a flag may be the flag's value, and then the subcommand comes after it.
  const at = words.findIndex((word, index) => !word.startsWith('-') && (CHANGES_THE_PAGE.has(word) || !words[index - 1]?.startsWith('-')))
  return CHANGES_THE_PAGE.has(words[at]) || (words[at] === FINDS_FIRST && words.slice(at).some((word) => CHANGES_THE_PAGE.has(word)))
}
