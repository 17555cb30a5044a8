import { existsSync, rmSync } from 'node:fs'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { ChatPermissionsSchema, type ChatPermissions } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { chatStatePath } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import { readJsonRecord, updateJsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { DeviceIdSchema, type DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { foldChatInFolder } from '@tesselwick/workspace/lib/records/fold/fold-folder.ts'
import { openSettingsFile } from '@tesselwick/workspace/lib/records/write/open-log.ts'
import { PlainError } from '../../base/plain-error.ts'
import { permissionsFileIn } from '../../permissions/settings.ts'
import { momentOf } from '../drafts/beta-draft.ts'
import { readEntries } from '../entries.ts'
import { earlierChats, type EarlierChats } from '../earlier-chats.ts'
import type { UpgradeFacts } from '../facts.ts'
import { SETTINGS_FILE_NAME } from '../old-names.ts'
import { pause } from '../pause.ts'
import { emptyReport, whyLeft, type UpgradeReport } from '../report.ts'

type Given = Pick<UpgradeFacts, 'deviceId' | 'machineDir' | 'now' | 'rootDir' | 'takesRights'>
type Fields = Record<string, unknown>

/** How many chats are processed before this computer's permissions are written, because that file grows with every chat. */
const CHATS_BETWEEN_WRITES = 200
/** Several at a time, because each mostly waits for the disk. */
const CHATS_AT_ONCE = 3

/**
 * Moves settings that earlier versions kept beside a chat's conversation to their current places. Its model goes to its records, what the
 * person allowed and refused to this computer's permissions, and where this device left off to its own file.
 */
export async function convertChatSettingsFiles(given: Given, earlier: EarlierChats = () => earlierChats(given)): Promise<UpgradeReport> {
  const report = emptyReport()
  const { chatsDir } = workspaceLayout(given.rootDir)
  const names = (await earlier()).filter((name) => existsSync(path.join(chatsDir, name, SETTINGS_FILE_NAME))).toSorted()
  while (names.length) await carryChats(names.splice(0, CHATS_BETWEEN_WRITES), chatsDir, given, report)
  return report
}

async function carryChats(names: readonly string[], chatsDir: string, given: Given, { done, left }: UpgradeReport): Promise<void> {
  const leave = (name: string, error: unknown) => void left.push({ where: path.join(chatsDir, name), reason: whyLeft(error) })
  const carried = await fewAtOnce(names, CHATS_AT_ONCE, async (name) => {
    await pause()
    try {
      return [{ name, ...(await carryChatSettings(path.join(chatsDir, name), given)) }]
    } catch (error) {
      leave(name, error)
      return []
    }
  })
  const chats = carried.flat()
  let allowed: Set<string>
  try {
    allowed = await carryPermissions(chats, given.machineDir)
  } catch (error) {
    for (const { name } of chats) leave(name, error)
    return
  }
  for (const { hasModel, hasState, isWaiting, name } of chats) {
    if (isWaiting) continue
    const what = [hasModel && 'its model', allowed.has(name) && 'what it allowed', hasState && 'where this device left off'].filter(Boolean)
    try {
      rmSync(path.join(chatsDir, name, SETTINGS_FILE_NAME))
      done.push(`${name}: ${what.length ? `carried ${what.join(', ')}, ` : ''}removed ${SETTINGS_FILE_NAME}`)
    } catch (error) {
      leave(name, error)
    }
  }
}

type Carried = {
  hasModel: boolean
  hasState: boolean
  permissions?: ChatPermissions
  /** Whether the chat still waits for its conversation, and so has no records for the rest. */
  isWaiting?: true
}

/** Moves everything except the permissions. If it throws, the file is kept for the next launch, as it is for a chat that waits. */
async function carryChatSettings(folder: string, { deviceId, now, takesRights }: Given): Promise<Carried> {
  const read = await readJsonRecord(path.join(folder, SETTINGS_FILE_NAME))
  if (read.kind !== 'read') throw new PlainError('Its earlier model and permissions can’t be read, because its “settings.json” is damaged.')
  const { lastActivityAt, modelURI, state, ...settings } = read.record
  const permissions = ChatIdSchema.safeParse(path.basename(folder)).success ? chatPermissionsIn(settings, takesRights) : undefined
  const device = DeviceIdSchema.parse(deviceId)
  const { sessions } = await foldChatInFolder(folder)
  const own = sessions.find(({ parent }) => !parent)
  // Its permissions can't wait, because grants count only in the first launch.
  if (!own) return { hasModel: false, hasState: false, isWaiting: true, permissions }

  const hasModel = typeof modelURI === 'string' && modelURI !== '' && !own.settings.model
  if (hasModel) {
    const writer = await openSettingsFile(folder, device)
    try {
      const at = momentOf(lastActivityAt) ?? new Date(now())
      await writer.append({ t: 'set', at, session: own.id, field: 'model', value: modelURI, device })
      await writer.commit()
    } finally {
      await writer.close()
    }
  }
  const hasState = await carryState(folder, device, state)
  // Remove what a killed launch left while it was writing this file.
  for (const name of readEntries(folder)) if (/^\.~state\..*tmp$/s.test(name)) rmSync(path.join(folder, name), { force: true })
  return { hasModel, hasState, permissions }
}

/**
 * Returns the permissions in a chat's settings. Grants count only if `takesRights` is set: they may name another computer's folders, and
 * after the first launch anybody could have written them. Refusals always count. Damaged entries are left out.
 */
export function chatPermissionsIn(settings: Fields, takesRights: boolean): ChatPermissions | undefined {
  const listOf = (name: keyof ChatPermissions) => {
    const entries: unknown[] = Array.isArray(settings[name]) ? settings[name] : []
    return entries.filter((entry) => ChatPermissionsSchema.shape[name].safeParse([entry]).success)
  }
  const [grants, appGrants] = takesRights ? [listOf('grants'), listOf('appGrants')] : [[], []]
  const held = ChatPermissionsSchema.parse({ grants, appGrants, denials: listOf('denials') })
  return held.grants.length || held.appGrants.length || held.denials.length ? held : undefined
}

/** Returns the chats for which something was written. */
export async function carryPermissions(
  chats: readonly { name: string; permissions?: ChatPermissions }[],
  machineDir: string,
): Promise<Set<string>> {
  const carried = new Map(chats.flatMap(({ name, permissions }) => (permissions ? [[name, permissions]] : [])))
  if (!carried.size) return new Set()
  await updateJsonRecord(permissionsFileIn(machineDir), (there) => {
    const others = isRecord(there.chats) ? there.chats : {}
    // Keep an answer that was given since, because it is what the person last decided.
    for (const name of carried.keys()) if (Object.hasOwn(others, name)) carried.delete(name)
    return carried.size ? { chats: { ...others, ...Object.fromEntries(carried) } } : undefined
  })
  return new Set(carried.keys())
}

async function carryState(folder: string, device: DeviceId, state: unknown): Promise<boolean> {
  if (!isRecord(state)) return false
  const { appGuidesRead: _, asks: __, ...kept } = state
  let isWritten = false
  await updateJsonRecord(chatStatePath(folder, device), (there) => {
    if (Object.keys(there).length) return undefined
    isWritten = true
    return kept
  })
  return isWritten
}
