import { homedir, hostname, userInfo } from 'node:os'
import path from 'node:path'
import { attempt } from '@tesselwick/shared/attempt.ts'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { listChatIds } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { listDirs, readNow } from '@tesselwick/workspace/lib/chats/own-session.ts'
import { DEVICE_FILE_NAME } from '@tesselwick/workspace/lib/files/device-file.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../../base/workspace-config.ts'
import { knownSecrets } from './known-secrets.ts'
import { createReportRedactor, type KnownFacts, type ReportRedactor } from './report-redactor.ts'
import { knownSignedInPeople } from './signed-in-people.ts'

/** A redactor with everything that this computer knows about its person. Without `people`, uses the accounts known without a request. */
export const reportRedactor = (given: Partial<KnownFacts> = {}): ReportRedactor => createReportRedactor(knownFacts(given))

/** The data for creating a redactor, in a form that can be passed to another process. Anything that can't be read is left out. */
export function knownFacts(given: Partial<KnownFacts> = {}): KnownFacts {
  return {
    login: attempt(() => userInfo().username),
    home: homedir(),
    secrets: knownSecrets(),
    computers: [hostname(), ...workspaceComputerNames()],
    chatIds: (hasWorkspaceConfig() && attempt(listChatIds)) || [],
    ...given,
    people: given.people ?? knownSignedInPeople(),
  }
}

/** The names of the workspace's computers, as far as they are stored on this one. */
function workspaceComputerNames(): string[] {
  if (!hasWorkspaceConfig()) return []
  const { devicesDir } = workspaceLayout(getWorkspaceConfig().rootDir)
  return listDirs(devicesDir).flatMap((device) => {
    const text = readNow(path.join(devicesDir, device, DEVICE_FILE_NAME))
    const described = typeof text === 'string' ? attempt(() => JSON.parse(text) as unknown) : undefined
    const name = isRecord(described) ? described.name : undefined
    return typeof name === 'string' && name.trim() ? [name] : []
  })
}
