import type { BrowserViewManager } from '../../base/browser-view-manager.ts'
import type { ShellCommandResult } from '../../shell/contracts.ts'
import type { ChatTabs } from '../chat-tabs/contracts.ts'
import { failed } from './skills.ts'

type AdblockServices = {
  browser: () => Pick<BrowserViewManager, 'contentBlocking'>
  tabs: Pick<ChatTabs, 'chatPageTabs'>
}

/** `agent-browser adblock`: turns ad blocking on or off in this chat's tabs. The person's own setting doesn't change. */
export async function adblock({ browser, tabs }: AdblockServices, chatId: string, mode: string | undefined): Promise<ShellCommandResult> {
  if (mode !== undefined && mode !== 'on' && mode !== 'off') return failed('usage: agent-browser adblock [on|off]')
  const targets = (await tabs.chatPageTabs(chatId))?.map(({ targetId }) => targetId) ?? []
  if (!targets.length) return failed("adblock applies to this chat's tabs, and it has none yet. Open the page first.")
  const { task, workspace } = await browser().contentBlocking(targets, mode && mode === 'on')
  const lines = [stateText(workspace, task)]
  if (workspace && mode) lines.push('Reload the page (`agent-browser reload`) for the change to apply.')
  return { exitCode: 0, stdout: `${lines.join('\n')}\n`, stderr: '' }
}

function stateText(workspace: boolean, task: boolean): string {
  if (!workspace) return 'Ad blocking is off: the user turned it off for every page.'
  if (task) return "Ad blocking is on in this chat's tabs."
  return "Ad blocking is off in this chat's tabs, until `agent-browser adblock on` or the app restarts. The user's own setting is unchanged."
}
