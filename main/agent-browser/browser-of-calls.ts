import type { BrowserOfCalls } from '../agent-tools/bash-call/bash-services.ts'
import type { BrowserViewManager } from '../base/browser-view-manager.ts'
import { SKILL_NAMES } from '../base/skills/skill-record.ts'
import { truncateSkillContent } from '../runtimes/skills/skill-content.ts'
import { adblock } from './agent-browser-guide/adblock.ts'
import { agentBrowserCommandDescription } from './agent-browser-guide/command-description.ts'
import { agentBrowserGuide } from './agent-browser-guide/guide.ts'
import { skills } from './agent-browser-guide/skills.ts'
import type { ChatTabs } from './chat-tabs/contracts.ts'
import { createAgentBrowserCommand } from './command/agent-browser-command.ts'
import { BrowserFollowUp } from './follow-up/browser-follow-up.ts'
import { createPageNotes } from './follow-up/page-notes.ts'
import type { CommandServices } from './services.ts'

type Services = Pick<CommandServices, 'bridgeAddress'> & { browser: () => BrowserViewManager; tabs: ChatTabs }

/** The browser as the shell calls of agents have it. */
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
