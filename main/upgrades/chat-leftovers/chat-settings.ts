import { existsSync, rmSync } from 'node:fs'
import path from 'node:path'
import { ChatPermissionsSchema, type ChatPermissions } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { chatStatePath } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import { readJsonRecord, updateJsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { DeviceIdSchema, type DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { foldChatInFolder } from '@tesselwick/workspace/lib/records/fold/fold-folder.ts'
import { openSettingsFile } from '@tesselwick/workspace/lib/records/write/open-log.ts'
import { permissionsFileIn } from '../../permissions/settings.ts'
import { momentOf } from '../drafts/beta-draft.ts'
import { readDirs, readEntries } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import { SETTINGS_FILE_NAME } from '../old-names.ts'
import { pause } from '../pause.ts'
import { emptyReport, type UpgradeReport } from '../report.ts'

type Given = Pick<UpgradeFacts, 'deviceId' | 'isTrusted' | 'machineDir' | 'now' | 'rootDir'>
type Fields = Record<string, unknown>

/**
 * Carries what earlier versions kept of a chat beside its conversation to where this one keeps it: its model to its records, what the
 * person allowed and refused to this computer's permissions, and where this device left off to its own file.
 */
export async function convertChatSettingsFiles(given: Given): Promise<UpgradeReport> {
  const report = emptyReport()
  const { chatsDir } = workspaceLayout(given.rootDir)
  for (const name of readDirs(chatsDir).toSorted()) {
    await pause()
    // There can be thousands, and hardly any has such a file.
    const folder = `${chatsDir}${path.sep}${name}`
    if (name.startsWith('.') || !existsSync(`${folder}${path.sep}${SETTINGS_FILE_NAME}`)) continue
    try {
      const carried = await carryChatSettings(folder, given)
      report.done.push(`${name}: ${carried.length ? `carried ${carried.join(', ')}, ` : ''}removed ${SETTINGS_FILE_NAME}`)
    } catch (error) {
      report.left.push({ where: name, reason: error instanceof Error ? error.message : String(error) })
    }
  }
  return report
}

/** Answers what was carried. Throws what keeps the file for the next launch. */
async function carryChatSettings(folder: string, { deviceId, isTrusted, machineDir, now }: Given): Promise<string[]> {
  const file = path.join(folder, SETTINGS_FILE_NAME)
  const read = await readJsonRecord(file)
  if (read.kind !== 'read') throw new Error(`${SETTINGS_FILE_NAME} cannot be read`)
  const { lastActivityAt, modelURI, state, ...settings } = read.record
  const device = DeviceIdSchema.parse(deviceId)
  const { sessions } = await foldChatInFolder(folder)
  const own = sessions.find(({ parent }) => !parent)
  if (!own) throw new Error('it has no records of its own yet')

  const carried: string[] = []
  if (typeof modelURI === 'string' && modelURI && !own.settings.model) {
    const writer = await openSettingsFile(folder, device)
    try {
      const at = momentOf(lastActivityAt) ?? new Date(now())
      await writer.append({ t: 'set', at, session: own.id, field: 'model', value: modelURI, device })
      await writer.commit()
    } finally {
      await writer.close()
    }
    carried.push('its model')
  }
  const chat = ChatIdSchema.safeParse(path.basename(folder)).data
  if (chat && (await carryPermissions({ chat, isTrusted, machineDir, settings }))) carried.push('what it allowed')
  if (await carryState(folder, device, state)) carried.push('where this device left off')
  // What a launch left that was killed while it wrote this.
  for (const name of readEntries(folder)) if (/^\.~state\..*tmp$/s.test(name)) rmSync(path.join(folder, name), { force: true })
  rmSync(file)
  return carried
}

type Carrying = { chat: string; isTrusted: boolean; machineDir: string; settings: Fields }

/**
 * What a workspace from elsewhere says that it may use names another computer's folders, and opens none here. What was refused stays
 * refused.
 */
export async function carryPermissions({ chat, isTrusted, machineDir, settings }: Carrying): Promise<boolean> {
  const listOf = (name: string) => (Array.isArray(settings[name]) ? settings[name] : [])
  const [grants, appGrants] = isTrusted ? [listOf('grants'), listOf('appGrants')] : [[], []]
  const held: ChatPermissions = ChatPermissionsSchema.parse({ grants, appGrants, denials: listOf('denials') })
  if (!held.grants.length && !held.appGrants.length && !held.denials.length) return false
  let isWritten = false
  await updateJsonRecord(permissionsFileIn(machineDir), ({ chats }) => {
    const others = isFields(chats) ? chats : {}
    // An answer that was given since is what the person meant last.
    if (Object.hasOwn(others, chat)) return undefined
    isWritten = true
    return { chats: { ...others, [chat]: held } }
  })
  return isWritten
}

export async function carryState(folder: string, device: DeviceId, state: unknown): Promise<boolean> {
  if (!isFields(state)) return false
  const { appGuidesRead: _, asks: __, ...kept } = state
  let isWritten = false
  await updateJsonRecord(chatStatePath(folder, device), (there) => {
    if (Object.keys(there).length) return undefined
    isWritten = true
    return kept
  })
  return isWritten
}

const isFields = (value: unknown): value is Fields => typeof value === 'object' && value !== null && !Array.isArray(value)
