import { setTimeout as wait } from 'node:timers/promises'
import { runExpression } from '../app-window.ts'
import { withOwnSession } from '../page-process.ts'
import type { Pipe, Session } from '../pipe.ts'

type Inspected = { session: Session; targetId: string }
type Point = { x: number; y: number }

/** On a busy computer the tools take long to come up. */
const TOOLS_WITHIN_MS = 30_000
const LOOK_MS = 200

/** Opens the browser's tools for a page, at the element of that point if there is one. Answers the tools' own target. */
export async function openToolsFor(pipe: Pipe, { session, targetId }: Inspected, at?: Point): Promise<string> {
  const point = at && { x: Math.round(at.x), y: Math.round(at.y) }
  const found = point && (await session.send('DOM.getNodeForLocation', point).catch(() => undefined))
  const { targetId: tools } = await pipe.browser.send('Target.openDevTools', { targetId })
  if (found) void showElement(pipe, tools, { page: targetId, backendNodeId: found.backendNodeId })
  return tools
}

/** As if the person had picked the element in the tools. These show one of their own as they come up, so it is looked after twice. */
async function showElement(pipe: Pipe, tools: string, { backendNodeId, page }: { backendNodeId: number; page: string }): Promise<void> {
  const show = `(async () => {
    if (!document.body?.childElementCount) return false
    const [{ DOMModel, OverlayModel, TargetManager }, { Context }] = await Promise.all([import('./core/sdk/sdk.js'), import('./ui/legacy/legacy.js')])
    if (Context.Context.instance().flavor(DOMModel.DOMNode)?.backendNodeId() === ${backendNodeId}) return true
    const target = TargetManager.TargetManager.instance().targets().find((one) => one.id() === ${JSON.stringify(page)})
    target?.model(OverlayModel.OverlayModel)?.inspectNodeRequested({ backendNodeId: ${backendNodeId} })
    return false
  })()`
  let shown = 0
  for (const latest = Date.now() + TOOLS_WITHIN_MS; shown < 2 && Date.now() < latest; await wait(LOOK_MS)) {
    // Their page comes in a process of its own, which ends the sessions before.
    const isShown = await withOwnSession(pipe, tools, (session) => runExpression(session, show)).catch(() => false)
    if (isShown === true) shown++
  }
}
