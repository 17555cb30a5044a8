import path from 'node:path'
import type { Rule } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { chatTempDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { getTurnContext, type NativeReach } from '../../base/turns/call-context.ts'
import { canonicalizeThroughMissing, statsAt } from '../../permissions/places/host-paths.ts'
import { reachOf } from '../../permissions/rules/reach.ts'
import { chatNativeReach } from '../../shell/paths/session-layout.ts'

/** The files and folders that a server is started with. */
export const placesInArgs = (args: readonly string[] = []): string[] =>
  args.map((arg) => arg.replace(/^-{0,2}[\w-]+=/, '')).filter((arg) => path.isAbsolute(arg))

/**
 * What an app's server may reach. A server belongs to the workspace, not to a chat, so it gets what every chat has, its own folder, and the
 * folders among its arguments, which the person read when they allowed it. Anything closed in the settings stays closed.
 */
export async function serverReach(folder: string, args: readonly string[] = []): Promise<NativeReach | null> {
  const shared = await chatNativeReach({ chatId: WINDOW_ID })
  if (!shared) return null
  const { readOnly, rules } = shared
  const named = placesInArgs(args)
  const isAskedFor = (place: string | null) => place !== null && reachOf(rules, place, 'write').level === 'ask'
  const allowed = named.filter((place) => isAskedFor(place) && isAskedFor(canonicalizeThroughMissing(place)))
  const grants = allowed.map((place): Rule => ({ level: 'allow', path: place, source: 'grant' }))
  // The chat that starts the server passes it files that are there.
  const turn = getTurnContext()
  const readWrite = [folder, ...(turn ? [chatTempDir(turn.chatId)] : []).filter((temp) => statsAt(temp))]
  return { readOnly, readWrite, rules: { ...rules, rules: [...rules.rules, ...grants] } }
}
