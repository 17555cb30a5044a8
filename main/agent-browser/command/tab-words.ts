import { GUEST_ADDRESS } from '@tesselwick/desktop/page/guest-address.ts'
import { programTabId, tabIdOfProgram } from '../tab-ids.ts'
import { parseAgentBrowserArgs } from './invocation.ts'

/** Translates the tab ids in an invocation to the program's. */
export function withProgramTabIds(args: readonly string[]): string[] {
  const { subArgs, subcommand } = parseAgentBrowserArgs(args)
  if (subcommand !== 'tab') return [...args]
  const [first, second] = subArgs.slice(1)
  const named = first?.value === 'close' ? second : first
  return args.map((word, index) => (index === named?.index ? programTabId(word) : word))
}

/** A new tab's page has the address at which it was made. */
const MADE_AT = new RegExp(`${GUEST_ADDRESS}[^\\s"]*`, 'g')

/** Translates the tab ids in the program's output back to the app's. */
export const withTabIds = (output: string): string =>
  output
    .replace(MADE_AT, 'about:blank')
    .replace(/("targetId":\s*"|\btarget (?:id `)?)([\dA-F]{32})\b/g, (_, before: string, id: string) => before + tabIdOfProgram(id))
