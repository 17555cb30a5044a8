import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import type { BrowserOfCalls } from '../agent-tools/bash-call/bash-services.ts'
import type { BrowserViewManager } from '../base/browser-view-manager.ts'
import { SKILL_NAMES } from '../base/skills/skill-record.ts'
import { truncateSkillContent } from '../runtimes/skills/skill-content.ts'
import { adblock } from './agent-browser-guide/adblock.ts'
import { agentBrowserGuide } from './agent-browser-guide/guide.ts'
import { skills } from './agent-browser-guide/skills.ts'
import type { ChatTabs } from './chat-tabs/contracts.ts'
import { createAgentBrowserCommand } from './command/agent-browser-command.ts'
import { BrowserFollowUp } from './follow-up/browser-follow-up.ts'
import { createPageNotes } from './follow-up/page-notes.ts'
import type { CommandServices } from './services.ts'
import { ifThere } from '../agent-tools/capabilities/abilities.ts'

type Services = Pick<CommandServices, 'bridgeAddress'> & { browser: () => BrowserViewManager; tabs: ChatTabs }

/** The browser that agents' shell calls use. */
export const createBrowserOfCalls = ({ bridgeAddress, browser, tabs }: Services): BrowserOfCalls => ({
  command: createAgentBrowserCommand({
    bridgeAddress,
    browser,
    notes: createPageNotes({ browser, tabs }),
    own: { adblock: ({ chatId }, mode) => adblock({ browser, tabs }, chatId, mode), skills },
    tabs,
  }),
  description: agentBrowserCommandDescription,
  async follow(left, { isRunning, signal }) {
    if (!(left instanceof BrowserFollowUp)) return {}
    const pageAfter = isRunning ? undefined : await left.take(signal)
    const { screenshot } = left
    return { ...(pageAfter && { pageAfter }), ...(screenshot !== undefined && { screenshot }) }
  },
  async guide() {
    const { content, truncated } = truncateSkillContent((await agentBrowserGuide()).trimEnd())
    return { name: SKILL_NAMES.agentBrowser, content, contentTruncated: truncated }
  },
  outputOf: (left, output) => (left instanceof BrowserFollowUp ? left.foldOwnSnapshots(output) : output),
})

/** The command's description in the model's prompt, read before it ever runs the command. */
const agentBrowserCommandDescription = (): string =>
  [
    'Control a browser to navigate the web, interact with pages, and extract content.',
    "The first agent-browser command in a session returns agent-browser's guide with its output, led by what differs in this app; read it before the next command. `agent-browser skills get core` prints it again.",
    "A bash call whose last page-changing command (open, click, press, select, check, back, ...) is not followed by a read of the page ends with the page's interactive snapshot, or only what changed in it, so act on those refs instead of running `snapshot -i` after it.",
    `IMPORTANT: Never fabricate specific or deep URLs from memory -- they change and training data is stale. Well-known root domains are fine; for anything more specific, ${ifThere(TOOL_NAMES.webSearch, `use \`${TOOL_NAMES.webSearch}\` first to discover`) || 'search first for'} the correct URL before opening the browser.`,
    "Drives the in-app browser, which is the only browser available: this build cannot reach the user's own Chrome, their profiles or logins, or any browser running outside the app.",
    'Do NOT pass session, config, namespace, or plugin flags; those are managed automatically.',
  ].join('\n')
