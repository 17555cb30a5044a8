import type { ToolCall } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import type { BashOutput } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import type { Layout } from '../../shell/contracts.ts'
import { toolFs } from '../../shell/file-system/tool-fs.ts'
import { readSession } from '../capabilities/session-view.ts'
import { browserScreenshot } from '../model-tools/read-file/preview.ts'
import { guideToDeliver } from './browser-guide.ts'
import type { LeftBehind } from './call-run.ts'
import { BROWSER_COMMAND } from './call-shell.ts'
import { bashNeighbours } from './neighbours.ts'

/** What a call's browser commands bring with its output: the page as it is now, a screenshot, and the first time their guide. */
export async function followBrowser(
  call: ToolCall,
  layout: Layout,
  { browserFollowUp, commandRuns }: LeftBehind,
): Promise<Pick<BashOutput, 'browserSkill' | 'pageAfter' | 'screenshot'>> {
  const { browser } = bashNeighbours()
  if (!browser || !commandRuns.rows().some(({ name }) => name === BROWSER_COMMAND)) return {}
  const [followed, guide, seen] = await Promise.all([
    browserFollowUp.current === undefined ? undefined : browser.follow(browserFollowUp.current, call),
    browser.guide(),
    readSession(call),
  ])
  const browserSkill = guide && seen && guideToDeliver(guide, seen)
  const { pageAfter, screenshot: file } = followed ?? {}
  const screenshot = file === undefined ? undefined : await browserScreenshot(await toolFs(layout), file, call.signal)
  return { ...(browserSkill && { browserSkill }), ...(pageAfter && { pageAfter }), ...(screenshot && { screenshot }) }
}
