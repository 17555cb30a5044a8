import os from 'node:os'
import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import type { AskStage, PermissionAskRecord } from '@tesselwick/workspace/lib/agent-tools/asks/ask-record.ts'
import type { PermissionSettings } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { PermissionDecision } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import { publisher } from '../../../base/publisher.ts'
import { withFolderLevel } from '../../../permissions/folder-level.ts'
import { addGrant, setDenied } from '../../../permissions/grants/chat-grants.ts'
import { statsAt } from '../../../permissions/places/host-paths.ts'
import { makePersonsFolder } from '../../../permissions/places/persons-place.ts'
import { newHomeFolder } from '../../../permissions/rules/folder-to-ask-for.ts'
import { updatePermissionSettings } from '../../../permissions/settings.ts'
import { macAccess } from '../services.ts'

/** Opens what was asked for to the chat, and with `always` to every chat. Safe to repeat. */
export async function grant(chatId: ChatId, { on, target }: PermissionAskRecord, decision: PermissionDecision): Promise<void> {
  if (on === 'page') return
  await setDenied(chatId, on, target, false)
  if (on === 'folder') {
    if (newHomeFolder(os.homedir(), target) === target) await makePersonsFolder(target)
    await addGrant(chatId, { path: target, source: 'card', ...(statsAt(target)?.isFile() && { kind: 'file' }) })
    if (decision === 'always') await change((settings) => withFolderLevel(settings, target, 'allow'))
    return
  }
  const mac = macAccess()
  if (!mac) throw new Error(`${target} can’t be opened to a chat on this computer.`)
  await mac.grantApp(chatId, target)
  if (decision !== 'always') return
  const bundleId = await mac.appBundleId(target)
  await change((settings) => ({
    ...settings,
    apps: [...otherApps(settings, target), { addedAt: new Date(), ...(bundleId && { bundleId }), level: 'allow', name: target }],
  }))
}

/**
 * Undoes an "Always" when the person says "Not now" while it is being carried out. The chat's own denial wouldn't hold against a permission
 * for every chat, so that permission goes back to asking first.
 */
export async function takeBackAlways({ on, stage, target }: PermissionAskRecord): Promise<void> {
  if (on === 'page' || !isAlwaysOnCard(stage)) return
  await change((settings) => {
    if (on === 'app') return { ...settings, apps: otherApps(settings, target) }
    // If the "Always" was never carried out, the folder's level is unchanged.
    const isOpen = deepEqual(withFolderLevel(settings, target, 'allow'), settings)
    return isOpen ? withFolderLevel(settings, target, 'ask') : settings
  })
}

/** A wait without an answer was raised for something that the settings already allowed. */
function isAlwaysOnCard(stage: AskStage): boolean {
  if (stage.is === 'waiting') return stage.allowed === 'always' && stage.answer !== undefined
  return stage.is === 'taken' && stage.answer.kind === 'permission' && stage.answer.decision === 'always'
}

const otherApps = ({ apps }: PermissionSettings, name: string) => apps.filter((app) => app.name.toLowerCase() !== name.toLowerCase())

async function change(how: (settings: PermissionSettings) => PermissionSettings) {
  await updatePermissionSettings(how)
  publisher.publish('preferences.updated', null)
}
