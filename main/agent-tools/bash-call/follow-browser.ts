import type { ToolCall } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import type { BashOutput } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import type { Layout } from '../../shell/contracts.ts'
import { toolFs } from '../../shell/file-system/tool-fs.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { readSession } from '../capabilities/session-view.ts'
import { browserScreenshot } from '../model-tools/read-file/preview.ts'
import { guideToDeliver } from './browser-guide.ts'
import type { LeftBehind } from './call-run.ts'
import { BROWSER_COMMAND } from './call-shell.ts'
import { browserOfCalls } from './bash-services.ts'

type Followed = Pick<BashOutput, 'browserSkill' | 'pageAfter' | 'screenshot'>

/**
 * Returns what a call's browser commands add to its output: the current page, a screenshot, and the first time their guide. The command has
 * done its work by now, so a page that can't be read doesn't fail the call.
 */
export async function followBrowser(call: ToolCall & { isRunning: boolean }, layout: Layout, left: LeftBehind): Promise<Followed> {
  try {
    return await follow(call, layout, left)
  } catch (error) {
    captureFor('agent-browser')(error)
    return {}
  }
}

async function follow(
  call: ToolCall & { isRunning: boolean },
  layout: Layout,
  { browserFollowUp, commandRuns }: LeftBehind,
): Promise<Followed> {
  const browser = browserOfCalls()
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

/** Returns a call's output as the model reads it, with shorter forms of what browser commands printed. */
export const withBrowserNotes = (output: string, { browserFollowUp: { current } }: LeftBehind): string =>
  current === undefined ? output : (browserOfCalls()?.outputOf(current, output) ?? output)
