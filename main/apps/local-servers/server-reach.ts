import path from 'node:path'
import type { Rule } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { mkdir } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { atPlace } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { chatTempDir, memoryFolder } from '@tesselwick/workspace/lib/files/open-places.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { getTurnContext, type NativeReach } from '../../base/turns/call-context.ts'
import { workspaceSkillsDir } from '../../base/skills/skill-sources.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { canonicalizeThroughMissing, statsAt } from '../../permissions/places/host-paths.ts'
import { reachOf } from '../../permissions/rules/reach.ts'
import type { Layout } from '../../shell/contracts.ts'
import { sessionLayout } from '../../shell/paths/session-layout.ts'
import { nativeReachFor } from '../../shell/sandbox/native-reach.ts'

/** The files and folders that a server is started with. */
export const placesInArgs = (args: readonly string[] = []): string[] =>
  args.map((arg) => arg.replace(/^-{0,2}[\w-]+=/, '')).filter((arg) => path.isAbsolute(arg))

/**
 * The folders and rules for an app's server. A server belongs to the workspace, not to a chat, so it gets what every chat has, and the
 * folders among its arguments, which the person read when they allowed it. Anything closed in the settings stays closed.
 */
export async function serverLayout(args: readonly string[] = []): Promise<Layout> {
  await makeFoldersToldToAll()
  const shared = await sessionLayout({ chatId: WINDOW_ID })
  const isAskedFor = (place: string | null) => place !== null && reachOf(shared.rules, place, 'write').level === 'ask'
  const allowed = placesInArgs(args).filter((place) => isAskedFor(place) && isAskedFor(canonicalizeThroughMissing(place)))
  const granted = allowed.map((place): Rule => ({ level: 'allow', path: place, source: 'grant' }))
  return granted.length ? sessionLayout({ chatId: WINDOW_ID, granted }) : shared
}

/** What all chats are told. A server may only read it. */
const toldToAll = () => [memoryFolder(), workspaceSkillsDir(getWorkspaceConfig())]

/** Only what is there can be held. */
async function makeFoldersToldToAll() {
  // They are there, or the workspace's disk is missing or read-only, so that no server makes them either.
  for (const folder of toldToAll()) await atPlace(folder, { follow: false, judge: () => {} }, ({ at }) => mkdir(at)).catch(() => {})
}

/** What an app's server may reach: besides its layout, its own folder. */
export function serverReach(folder: string, layout: Layout): NativeReach | null {
  if (!getWorkspaceConfig().nativeSandbox) return null
  const { forToolsOnly = [], readOnly, rules } = nativeReachFor(layout.rules, layout)
  // The chat that starts the server passes it files that are there.
  const turn = getTurnContext()
  const readWrite = [folder, ...(turn ? [chatTempDir(turn.chatId)] : []).filter((temp) => statsAt(temp))]
  return { forToolsOnly: [...forToolsOnly, ...toldToAll()], leavesNothing: true, readOnly, readWrite, rules }
}
