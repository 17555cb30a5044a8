import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { personsPages } from '../../guests/persons-pages.ts'
import type { CommandServices } from '../services.ts'
import { parseAgentBrowserArgs } from './invocation.ts'
import { INIT_SCRIPT_FLAG } from './words.ts'

/** Sessions that have a script run in all their pages, or answer requests in place of a site. */
const everywhere = new Set<SessionId>()

/** Notes the pages in which an invocation may have run a script that the agent wrote. */
export async function noteOwnScripts(
  { tabs }: Pick<CommandServices, 'tabs'>,
  { args, sessionId, since }: { args: readonly string[]; sessionId: SessionId; since: number },
): Promise<void> {
  const { globalFlags, subArgs, subcommand } = parseAgentBrowserArgs(args)
  const [, action] = subArgs
  if (globalFlags.some(({ name }) => name === INIT_SCRIPT_FLAG) || (subcommand === 'network' && action?.value === 'route'))
    everywhere.add(sessionId)
  const isScript = subcommand === 'eval' || (subcommand === 'wait' && subArgs.some(({ value }) => /^(?:--fn|-f)(?:=|$)/.test(value)))
  if (!isScript && !everywhere.has(sessionId)) return
  const reached = tabs.tabsActedInBy(sessionId).filter((tab) => (tabs.lastActOf(tab, sessionId) ?? -1) >= since)
  await Promise.all(reached.map((tab) => personsPages.noteScript(tab)))
}
