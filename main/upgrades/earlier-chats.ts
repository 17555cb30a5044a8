import { existsSync } from 'node:fs'
import path from 'node:path'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { folderStamp, handOnStamps } from '@tesselwick/workspace/lib/chats/kept-sessions.ts'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { replaceOwnFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { PRIVATE_FOLDER_NAME, WORKSPACE_MACHINE_ENTRIES, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { readDirs } from './entries.ts'
import type { UpgradeFacts } from './facts.ts'
import { CHAT_DB_FILE_NAME, SETTINGS_FILE_NAME } from './old-names.ts'
import { pause } from './pause.ts'

export type EarlierChats = () => Promise<readonly string[]>

/** What only earlier versions keep in a chat's folder. */
const EARLIER_ENTRIES = [PRIVATE_FOLDER_NAME, CHAT_DB_FILE_NAME, SETTINGS_FILE_NAME]
/** Fewer new folders are simply looked into again, which is quicker than to note thousands. */
const WORTH_NOTING = 200

/**
 * Returns the names of the chats in which an earlier version may have left something. There can be thousands, and hardly any has: a folder
 * without is noted, and looked into again only when its list of files has changed.
 */
export async function earlierChats({ machineDir, rootDir }: Pick<UpgradeFacts, 'machineDir' | 'rootDir'>): Promise<string[]> {
  const { chatsDir } = workspaceLayout(rootDir)
  const file = path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.currentChats)
  const read = readJsonRecordSync(file)
  const noted = read.kind === 'read' && isRecord(read.record[chatsDir]) ? read.record[chatsDir] : {}
  const current = new Map<string, string>()
  const earlier: string[] = []
  let fresh = 0
  for (const name of readDirs(chatsDir)) {
    await pause()
    if (name.startsWith('.')) continue
    // Join paths by hand: path helpers take longer than the check itself.
    const folder = `${chatsDir}${path.sep}${name}`
    // Taken first, so that the next launch notices what arrives in between.
    const stamp = folderStamp(folder)
    const isNoted = stamp !== undefined && noted[name] === stamp
    if (!isNoted && EARLIER_ENTRIES.some((entry) => existsSync(`${folder}${path.sep}${entry}`))) earlier.push(name)
    else if (stamp !== undefined) {
      current.set(name, stamp)
      if (!isNoted) fresh++
    }
  }
  if (fresh >= WORTH_NOTING) replaceOwnFileSync(file, JSON.stringify({ [chatsDir]: Object.fromEntries(current) }), {})
  handOnStamps({ chatsDir, stamps: current })
  return earlier
}
