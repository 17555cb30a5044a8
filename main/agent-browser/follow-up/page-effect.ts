import { parseAgentBrowserArgs } from '../command/invocation.ts'
import { browserSubcommandOf } from '../command/words.ts'

/** How an invocation affects what the agent knows of the page: it may have changed the controls, it showed them, or neither. */
type PageEffect = 'changes' | 'none' | 'reads'

/** Forms of `get` that show nothing of the page itself. Agents often use them right after a click, and look at the page later. */
const METADATA_GETS: ReadonlySet<string> = new Set(['title', 'url'])
const TEXT_GETS: ReadonlySet<string> = new Set(['html', 'text'])
const INTERACTIVE_FLAGS: ReadonlySet<string> = new Set(['--interactive', '-i'])

function wordsOf(args: readonly string[]): { subcommand: string | undefined; rest: string[] } {
  const { subArgs, subcommand } = parseAgentBrowserArgs(args)
  return { subcommand, rest: subArgs.slice(1).map(({ value }) => value) }
}

export function pageEffect(args: readonly string[]): PageEffect {
  const { rest, subcommand } = wordsOf(args)
  const [first] = rest as (string | undefined)[]
  if (subcommand === 'tab') return first === undefined || first === 'list' ? 'none' : 'changes'
  if (subcommand === 'get') return first !== undefined && METADATA_GETS.has(first) ? 'none' : 'reads'
  const { effect, effectWith } = browserSubcommandOf(subcommand)
  if (effectWith && !effectWith.includes(first ?? '')) return 'none'
  switch (effect) {
    case 'acts':
    case 'navigates':
      return 'changes'
    case 'finds':
      return rest.some((word) => browserSubcommandOf(word).effect === 'acts') ? 'changes' : 'none'
    case 'reads':
      return 'reads'
    case undefined:
      return 'none'
  }
}

/** Whether a read shows the page's text, not only its controls. */
export function showsPageText(args: readonly string[]): boolean {
  const { rest, subcommand } = wordsOf(args)
  if (subcommand === 'get') return TEXT_GETS.has(rest[0])
  if (subcommand === 'snapshot') return !rest.some((word) => INTERACTIVE_FLAGS.has(word))
  return browserSubcommandOf(subcommand).effect === 'reads'
}

/** Whether the agent will want to look at this page after the change, or at another one. */
export function staysOnPage(args: readonly string[]): boolean {
  const { subcommand } = wordsOf(args)
  return subcommand !== 'tab' && browserSubcommandOf(subcommand).effect !== 'navigates'
}

/**
 * Whether to read the page's announcements before the invocation, so that new ones can be recognized afterwards. While a dialog is open, no
 * page answers.
 */
export const readsLiveRegionsFirst = (args: readonly string[]): boolean =>
  pageEffect(args) === 'changes' && staysOnPage(args) && parseAgentBrowserArgs(args).subcommand !== 'dialog'
