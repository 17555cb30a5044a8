import type { OpenTarget } from '../../../kit/tools/open-gestures.ts'

type HostPathOf = (path: string, chatId?: string) => Promise<string | null | undefined>

/**
 * Returns what Copy puts on the clipboard for a target shown as `named`. For a path that a chat names, this is the path on this computer,
 * which other programs can open. Fails for a workspace path that this computer doesn't have.
 */
export async function copiedValue(target: OpenTarget, named: string, hostPathOf: HostPathOf): Promise<string> {
  const isOfWorkspace = target.kind === 'path' && target.path.startsWith('workspace:/')
  if (target.kind !== 'path' || (target.chatId === undefined && !isOfWorkspace)) return named
  const asked = named.replace(/(?<=[^/])\/$/, '')
  try {
    const hostPath = await hostPathOf(asked, target.chatId)
    if (hostPath) return hostPath
  } catch (error) {
    if (isOfWorkspace) throw error
    return named
  }
  if (isOfWorkspace) throw new Error(`No file on this computer at ${asked}`)
  return named
}
