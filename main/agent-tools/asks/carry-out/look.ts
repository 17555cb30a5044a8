import type { AskRecord, PermissionAskRecord, SystemWait } from '@tesselwick/workspace/lib/agent-tools/asks/ask-record.ts'
import { isYesUnderWay } from '@tesselwick/workspace/lib/agent-tools/asks/ask-states.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { PermissionDecision } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import { macAccess } from '../services.ts'
import { closeAsk, type Driving } from './driving.ts'

export type Yes = Exclude<PermissionDecision, 'declined'>

/**
 * Checks a yes against the operating system, which may block the app from what the person allowed, or ask them itself. Runs beside the
 * passes, once per ask: callers that arrive meanwhile share the running look.
 */
export function startLook(driving: Driving, chatId: ChatId, ask: PermissionAskRecord, decision: Yes): Promise<void> {
  const running = driving.looks.get(ask.id)
  if (running) return running
  const look = lookOnce(driving, chatId, ask, decision).finally(() => driving.looks.delete(ask.id))
  driving.looks.set(ask.id, look)
  // If the look closed the ask, a pass tells the sessions that asked.
  look.then(() => driving.driveAsks(chatId)).catch(driving.report)
  return look
}

async function lookOnce(driving: Driving, chatId: ChatId, ask: PermissionAskRecord, decision: Yes) {
  const { stage } = ask
  const before = stage.is === 'waiting' ? stage.on : undefined
  const answer = (stage.is === 'waiting' || stage.is === 'taken') && stage.answer ? pickReference(stage.answer) : undefined
  // Meanwhile the person may have said "Not now", which wins over the system's answer.
  const isStill = (current: AskRecord) => isYesUnderWay(current.stage)
  const waitOn = (on: SystemWait) =>
    driving.asks.changeAsk(chatId, ask.id, ({ ask: current }) => {
      if (current.kind !== 'permission' || !isStill(current) || (current.stage.is === 'waiting' && current.stage.on === on))
        return undefined
      return { ...current, stage: { is: 'waiting', on, allowed: decision, ...(answer && { answer }) } }
    })

  const keptOut = await macosKeepsOut(ask, () => void waitOn('macos-asking').catch(driving.report))
  if (keptOut) {
    await waitOn(keptOut)
    return
  }
  const through = throughOf(ask, before)
  const data = { answer: decision, kind: ask.on, target: ask.target, ...(through && { through }) }
  await closeAsk(driving, chatId, ask.id, { kind: 'permission', data }, { answer, isStill })
}

const pickReference = ({ at, device }: { at: Date; device: AskRecord['device'] }) => ({ at, device })

function throughOf({ on }: PermissionAskRecord, before: SystemWait | undefined): 'macos' | 'windows-protection' | undefined {
  if (before === 'windows-blocked') return 'windows-protection'
  return on === 'app' && (before === 'macos-asking' || before === 'macos-refused') ? 'macos' : undefined
}

/** Returns why macOS keeps the app out of what was allowed. Returns nothing on other systems. */
async function macosKeepsOut({ on, target }: PermissionAskRecord, onAsking: () => void): Promise<SystemWait | undefined> {
  const mac = macAccess()
  if (!mac || on === 'page') return undefined
  if (on === 'folder') return (await mac.lookAsTheApp(target, onAsking)) === 'system' ? mac.macosRefusalStatus(target) : undefined
  const bundleId = await mac.appBundleId(target)
  if (!bundleId) return undefined
  const status = await mac.macAppStatus({ bundleId, name: target }, { request: true, onAsking })
  return status === 'denied' ? 'macos-refused' : undefined
}
