import { stat } from 'node:fs/promises'
import path from 'node:path'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { bundledMacAppHere } from '../../base/mac/mac-apps.ts'
import { appBundleId } from '../../permissions/mac/app-bundle-id.ts'
import { appDenied, appLevel, appRefusal, grantApp } from '../../permissions/mac/mac-apps.ts'
import {
  lookAsTheApp,
  macAppStatus,
  macosRefusalStatus,
  watchMacosPrompt,
  type FollowCommandLook,
  type MacAppStatus,
} from '../../permissions/mac/macos-prompts.ts'
import { ownWaitingAsk } from './answer-asks.ts'
import { runningAskDriver } from './ask-driver.ts'
import { chatAsks } from './chat-asks.ts'
import { macAccess, type MacAccess, type MacApp } from './services.ts'
import type { PermissionAsker, PermissionWanted, SystemAnswer } from './raise-asks.ts'

/** What macOS says on this Mac, in the form that asks use. */
export const thisMacAccess: MacAccess = {
  appBundleId,
  appDenied,
  appLevel,
  appRefusal,
  grantApp,
  lookAsTheApp,
  macAppStatus,
  macosRefusalStatus,
  servedApp: (bundleId) => bundledMacAppHere(bundleId),
}

/** How long a call waits on macOS before it assumes that the folder is open. */
const LOOK_PATIENCE_MS = 2_000

/** Raises a card when macOS keeps the app out of a folder that the rules allow, or is asking about it now. Returns the card's folder. */
export async function macosFolderCard(asker: PermissionAsker, hostPath: string): Promise<string | undefined> {
  const mac = macAccess()
  if (!mac) return undefined
  const isFile = await stat(hostPath).then(
    (found) => found.isFile(),
    () => false,
  )
  const folder = isFile ? path.dirname(hostPath) : hostPath
  const asking = Promise.withResolvers<'asking'>()
  const look = mac.lookAsTheApp(folder, () => asking.resolve('asking'))
  const found = await withinTimeout(Promise.race([look, asking.promise]), LOOK_PATIENCE_MS)
  // If the look fails later, nothing needs to know.
  look.catch(() => {})
  const status = found === 'system' ? mac.macosRefusalStatus(folder) : found === 'asking' ? 'macos-asking' : undefined
  if (!status) return undefined
  await raiseCard({ asker, kind: 'folder', target: folder }, status)
  return folder
}

/**
 * Raises the chat's card when macOS keeps this app out of another app that the person's rules allow. `message` is what the agent is told
 * instead of running into the refusal. Returns nothing where macOS lets the app in or can't say. `known` is the state at macOS, if the
 * caller has just read it.
 */
export async function macosAppCard(
  asker: PermissionAsker,
  app: MacApp,
  { known }: { known?: MacAppStatus } = {},
): Promise<{ askId: string; message: string } | undefined> {
  const status = known ?? (await macAccess()?.macAppStatus(app))
  if (status !== 'denied' && status !== 'not-asked') return undefined
  const isDenied = status === 'denied'
  const askId = await raiseCard({ asker, kind: 'app', target: app.name }, isDenied ? 'macos-refused' : 'macos-asking')
  const why = isDenied
    ? `macOS itself keeps Tesselwick out of ${app.name}, not the person's settings. They now see a card that opens the setting, and`
    : `macOS asks the person before Tesselwick first uses ${app.name}. They now see a card beside the system's prompt, and`
  return { askId, message: `${why} their answer wakes you; stop here and say what you're waiting for.` }
}

async function raiseCard(wanted: Omit<PermissionWanted, 'extra'>, status: SystemAnswer['status']): Promise<string> {
  const askId = await chatAsks().recordAsk({ ...wanted, extra: { allowed: 'allowed', status } })
  if (status === 'macos-asking') void followAnswer(wanted.asker.chatId, askId)
  return askId
}

/**
 * While macOS asks, the card can't be answered in the app. This look waits for the person's answer to macOS, raises its prompt if need be,
 * and then settles the card.
 */
async function followAnswer(chatId: ChatId, askId: string) {
  try {
    const driver = await runningAskDriver()
    const ask = await ownWaitingAsk(driver.asks, chatId, askId)
    await driver.startLook(chatId, ask, ask.stage.allowed)
  } catch (error) {
    captureFor('macos-card')(error)
  }
}

/** Shows in the chat that a command waits for macOS. The command continues by itself once the person has answered. */
export const followCommandLook: FollowCommandLook = (asker, root) => {
  const look = Promise.withResolvers<void>()
  const raise = () => raiseCard({ asker: { ...asker, waits: true }, kind: 'folder', target: root }, 'macos-asking')
  // The look goes on whether or not the card could be raised.
  void watchMacosPrompt(look.promise, () => void raise().catch(captureFor('macos-card')))
  return look.resolve
}
