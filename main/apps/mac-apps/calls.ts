import { macosAppCard } from '../../agent-tools/asks/macos-cards.ts'
import type { PermissionAsker } from '../../agent-tools/asks/raise-asks.ts'
import { noteMacAppAnswer } from '../../permissions/mac/macos-prompts.ts'
import type { MacApp } from '../../base/mac/mac-apps.ts'
import { macosRefusalIn } from './refusals.ts'
import type { MacAppTool } from './tools/define-tool.ts'

/**
 * Prepares a tool's arguments for its server, which reads files outside every sandbox. `readableFile` checks each file against what the
 * chat may read; if it refuses, the call ends.
 */
export async function withReadableFiles(
  tools: readonly Pick<MacAppTool, 'files' | 'name'>[],
  tool: string,
  args: Readonly<Record<string, unknown>>,
  readableFile: (named: string) => Promise<string>,
): Promise<Record<string, unknown>> {
  const files = tools.find(({ name }) => name === tool)?.files ?? []
  const handedOver: Record<string, unknown> = { ...args }
  const readable = async (value: unknown) => (typeof value === 'string' ? readableFile(value) : value)
  for (const name of files) {
    if (!Object.hasOwn(args, name)) continue
    const value = args[name]
    handedOver[name] = Array.isArray(value) ? await Promise.all(value.map(readable)) : await readable(value)
  }
  return handedOver
}

type MacosCard = Awaited<ReturnType<typeof macosAppCard>>
type Result = { app: Pick<MacApp, 'bundleId' | 'name'>; asker: PermissionAsker; isError: boolean; meta: unknown }

/** Shows a card if macOS blocked the app, as the tool's result says. The agent reads the card's message in place of the result. */
export async function macosRefusalCard(
  { app, asker, isError, meta }: Result,
  { note, raiseCard } = { note: noteMacAppAnswer, raiseCard: macosAppCard },
): Promise<MacosCard> {
  const refusal = isError ? macosRefusalIn(meta) : undefined
  if (!refusal) {
    if (!isError) note(app.bundleId, 'allowed')
    return undefined
  }
  // The other app may only have been slow, so ask macOS whether access is allowed.
  if (refusal.reason === 'timed-out') return raiseCard(asker, app)
  note(app.bundleId, 'denied')
  return raiseCard(asker, app, { known: 'denied' })
}
