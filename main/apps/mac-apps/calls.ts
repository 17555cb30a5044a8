import type { Asker } from '@tesselwick/workspace/lib/agent-tools/asks/ask-record.ts'
import type { MacApp } from './mac-apps.ts'

/**
 * A tool's arguments as its server gets them, which reads files outside every sandbox: `readableFile` holds each to what the chat may
 * read, and its refusal ends the call.
 */
export async function withReadableFiles(
  app: Pick<MacApp, 'tools'>,
  tool: string,
  args: Readonly<Record<string, unknown>>,
  readableFile: (named: string) => Promise<string>,
): Promise<Record<string, unknown>> {
  const files = app.tools.find(({ name }) => name === tool)?.files ?? []
  const handedOver: Record<string, unknown> = { ...args }
  const readable = async (value: unknown) => (typeof value === 'string' ? readableFile(value) : value)
  for (const name of files) {
    if (!Object.hasOwn(args, name)) continue
    const value = args[name]
    handedOver[name] = Array.isArray(value) ? await Promise.all(value.map(readable)) : await readable(value)
  }
  return handedOver
}

/** How macOS kept the app out of another one: it said no, or its own question was on the screen until the call gave up. */
export type MacosRefusal = { bundleId: string; reason: 'denied' | 'timed-out' }

/** What those know who stand between the app and macOS. */
export type MacosAnswers = {
  /** The refusal that a result of one of our own servers names. */
  refusalIn: (meta: unknown) => MacosRefusal | undefined
  /** Remembers what macOS last said of an app. */
  note: (bundleId: string, answer: 'allowed' | 'denied') => void
  /** Raises the chat's card, unless macOS lets the app in after all. Without `known` macOS is asked where it stands. */
  raiseCard: (asker: Asker, app: Pick<MacApp, 'bundleId' | 'name'>, options: { known?: 'denied' }) => Promise<MacosCard | undefined>
}
/** The message is what the agent reads in place of the result. */
export type MacosCard = { askId: string; message: string }

/** The card that a tool's result calls for, when macOS kept the app out. */
export async function macosRefusalCard(
  { app, asker, isError, meta }: { app: Pick<MacApp, 'bundleId' | 'name'>; asker: Asker; isError: boolean; meta: unknown },
  macos: MacosAnswers,
): Promise<MacosCard | undefined> {
  const refusal = isError ? macos.refusalIn(meta) : undefined
  if (!refusal) {
    if (!isError) macos.note(app.bundleId, 'allowed')
    return undefined
  }
  if (refusal.reason === 'timed-out') return macos.raiseCard(asker, app, {})
  macos.note(app.bundleId, 'denied')
  return macos.raiseCard(asker, app, { known: 'denied' })
}
