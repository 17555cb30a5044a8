import { setTimeout as wait } from 'node:timers/promises'
import { runExpression } from '../app-window.ts'
import { withOwnSession } from '../page-process.ts'
import type { Pipe, Session } from '../pipe.ts'

type Inspected = { session: Session; targetId: string }
type Point = { x: number; y: number }

/** On a busy computer the tools take a long time to open. */
const TOOLS_WITHIN_MS = 30_000
const LOOK_MS = 200

/** Opens the browser's developer tools for a page, at the element under the given point if there is one. Returns the tools' own target. */
export async function openToolsFor(pipe: Pipe, { session, targetId }: Inspected, at?: Point): Promise<string> {
  const point = at && { x: Math.round(at.x), y: Math.round(at.y) }
  const found = point && (await session.send('DOM.getNodeForLocation', point).catch(() => undefined))
  const { targetId: tools } = await pipe.browser.send('Target.openDevTools', { targetId })
  if (found) void showElement(pipe, tools, { page: targetId, backendNodeId: found.backendNodeId })
  return tools
}

/**
 * Selects the element as if the person had picked it in the tools. The tools select one of their own as they open, so this checks a second
 * time.
 */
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
    // The tools' page moves to a process of its own, which ends its earlier sessions.
    const isShown = await withOwnSession(pipe, tools, (session) => runExpression(session, show)).catch(() => false)
    if (isShown === true) shown++
  }
}
